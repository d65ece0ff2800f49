import { ctaIcon as icon } from '../../runtime/page/page-utilities';

export const dailyFlightsMarkup =
  (): string => `<section id="app-daily-flights-page" class="app-context-page" aria-label="當日航班" aria-hidden="true" hidden inert><div class="app-daily-content">
      <header class="board-heading"><p id="daily-date"></p><span id="daily-feed-state" class="feed-state" role="status">讀取中</span></header>
      <label class="airport-picker"><span>選擇機場</span><select id="daily-airport" aria-label="選擇當日航班的機場"></select></label>
      <section class="daily-board" aria-label="當日航班班表">
        <dl class="daily-totals"><div><dt>今日出發</dt><dd id="daily-departures">—</dd></div><div><dt>今日抵達</dt><dd id="daily-arrivals">—</dd></div></dl>
        <div class="board-directions segmented" role="group" aria-label="航班方向"><button type="button" data-daily-kind="departure" aria-pressed="true">${icon('departure')}<span>出發</span></button><button type="button" data-daily-kind="arrival" aria-pressed="false">${icon('arrival')}<span>抵達</span></button></div>
        <div class="board-columns" aria-hidden="true"><span>時間</span><span id="daily-route-heading"></span><span>狀態</span></div>
        <div id="daily-flights" class="home-flights" aria-busy="false"></div>
        <footer class="daily-footer"><p id="daily-updated" class="note"></p><button type="button" id="daily-refresh" class="button">更新班表</button></footer>
      </section>
    </div></section>`;
