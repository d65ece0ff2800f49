/** Titles of pages that exist only on the public web site, by path. The app has links to them. */
const TITLES: Record<string, string> = {
  '/feedback': '意見回饋',
  '/contribute': '一起完善機場',
  '/privacy': '隱私與資料使用',
  '/login': '登入',
  '/account': '帳戶與安全',
  '/aircraft': '飛機模型檢視',
  '/metro-models': '列車模型檢視',
};

/**
 * Returns a page which explains that the requested page exists only on the public web site. Returns undefined for all
 * other paths.
 */
export function createUnavailablePage(path: string): string | undefined {
  const title = TITLES[path];
  if (!title) return undefined;
  return `<!doctype html>
<html lang="zh-Hant">
<meta charset="utf-8" />
<meta name="viewport" content="width=device-width, initial-scale=1" />
<meta name="color-scheme" content="light dark" />
<title>${title} · Quillbay</title>
<body style="max-width: 32em; margin: 15vh auto; padding: 0 24px; font: 16px/1.7 system-ui, sans-serif">
<h1>${title}</h1>
<p>這個頁面屬於 Quillbay 的伺服器，桌面主機沒有提供。</p>
<p><a href="/">回到 Quillbay</a></p>`;
}
