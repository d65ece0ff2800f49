import { iconButton } from '../../runtime/page/markup';
import { ctaIcon } from '../../runtime/page/page-utilities';
import { renderSettings, type SoundRow } from '../../runtime/settings/settings-dialog';

/**
 * Sounds of the home page, and the chime of airport pages. The chime has its switch here, because it plays before an
 * airport page can open its own settings.
 */
const HOME_SOUNDS: SoundRow[] = [
  {
    id: 'home-card-sound',
    title: '卡片切換音效',
    text: '每滑過一張機場卡片，播放一次輕柔提示音。',
    buttonLabel: '開啟',
  },
  {
    id: 'airport-entry-sound',
    title: '進入機場提示音',
    text: '進入機場 loading 時播放機艙提示音。',
    buttonLabel: '開啟',
  },
];

const LOCATION = `<fieldset class="location-settings">
        <legend>我的位置</legend>
        <div class="settings-list"></div>
      </fieldset>`;

/** The home page's settings dialog. It also has the settings of airport pages. */
export const renderDisplaySettings =
  (): string => `<dialog id="display-settings" class="page-dialog display-settings" aria-labelledby="display-settings-title">
      <header class="dialog-heading"><h2 id="display-settings-title">設定</h2>${iconButton('close-settings', '關閉設定', 'close')}</header>
      ${renderSettings({ hasLocation: false, sounds: HOME_SOUNDS, extraMarkup: LOCATION })}
    </dialog>`;

export const renderMemberDrawer =
  (): string => `<dialog id="member-drawer" class="page-dialog member-drawer" aria-labelledby="member-drawer-title">
      <header class="dialog-heading"><h2 id="member-drawer-title">會員帳戶</h2>${iconButton('close-member', '關閉會員選單', 'close')}</header>
      <div class="dialog-body">
        <div id="member-drawer-guest">
          <h3>登入會員</h3>
          <p>登入或建立帳戶，即可同步會員設定。</p>
          <div class="actions">
            <a id="member-drawer-login" class="primary" href="/login">登入</a>
            <a class="button" href="/login?view=register">建立帳戶</a>
          </div>
          <p class="note">下載的地圖與定位設定保存在這部手機，無須登入即可使用。</p>
        </div>
        <div id="member-drawer-account" hidden>
          <h3>會員帳戶</h3>
          <p id="member-drawer-email"></p>
          <p id="member-drawer-sync" class="note"></p>
          <div class="actions">
            <a class="button" href="/account">帳戶與安全</a>
            <button type="button" id="member-drawer-logout" class="button">登出此裝置</button>
          </div>
        </div>
        <p id="member-drawer-message" class="note" role="status" aria-live="polite"></p>
        <nav class="member-community-links" aria-label="意見與協作">
          <a href="/feedback">${ctaIcon('edit')}<span>意見回饋</span>${ctaIcon('right')}</a>
          <a href="/contribute">${ctaIcon('heart')}<span>一起完善機場</span>${ctaIcon('right')}</a>
        </nav>
      </div>
    </dialog>`;
