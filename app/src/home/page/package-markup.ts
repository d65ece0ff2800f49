/** Dialog that shows the progress of a download. */
export const renderDownloadDialog =
  (): string => `<dialog id="app-map-download" class="page-dialog app-map-download" aria-labelledby="app-download-title">
      <header class="dialog-heading"><h2 id="app-download-title">下載機場地圖</h2><button type="button" id="close-download" class="small-icon" aria-label="關閉下載視窗">✕</button></header>
      <div class="dialog-body">
        <p id="download-description">首次進入需下載地圖，完成後即可離線探索。</p>
        <p id="notice" class="app-download-notice" role="status">正在準備下載…</p>
        <progress id="download-progress" max="100" value="0" aria-label="地圖下載進度" hidden></progress>
        <div class="actions">
          <button type="button" id="cancel" class="button" hidden>暫停下載</button>
          <button type="button" id="retry-download" class="primary" hidden>重試下載</button>
        </div>
      </div>
    </dialog>`;

const resourceRowMarkup = (title: string, statusId: string, note: string) =>
  `<div class="app-resource-row"><strong>${title}</strong><p id="${statusId}" role="status">正在讀取下載狀態…</p><p class="app-setting-note">${note}</p></div>`;

/** Sections for map packages and the connection, which the app adds to the settings. */
export const renderPackageSettings =
  (): string => `<fieldset id="app-map-download-settings" class="app-map-download-settings" aria-label="下載管理">
      <p class="app-setting-note">下載或更新機場地圖時，會一併處理共用交通工具與該機場可用音檔。</p>
      <div class="actions">
        <button type="button" id="update-all-maps" class="primary" disabled>全部下載／更新</button>
        <button type="button" id="refresh-catalog" class="button">檢查更新</button>
      </div>
      <p id="catalog-feedback" class="note" role="status"></p>
      <h3>機場地圖</h3>
      <div id="app-airport-downloads" class="app-airport-downloads"></div>
      <h3>共用交通工具</h3>
      ${resourceRowMarkup('共用交通工具模型', 'app-vehicle-download-status', '下載機場地圖時一併下載，所有機場共用。')}
      <h3>音檔</h3>
      ${resourceRowMarkup('音效與語音素材', 'app-audio-download-status', '依各機場所提供的素材，隨機場地圖下載與更新。')}
    </fieldset>
    <fieldset class="app-connection-settings">
      <legend>連線與版本</legend>
      <label class="app-online"><span>即時資訊<small>連線更新航班、捷運與天氣</small></span><input type="checkbox" class="switch" role="switch" id="online" checked /></label>
      <p id="online-feedback" class="note" role="status"></p>
      <p data-app-version="full"></p>
      <button type="button" id="home-privacy">隱私與資料使用 ↗</button>
    </fieldset>`;
