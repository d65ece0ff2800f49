const SUBJECTS = '日期|時間|來源時間|機型|地點|航線|機場|航廈|航空公司|班號|航班';
const NOTHING_KNOWN = [
  '[-—–]+',
  'null|none|undefined|n/a|tbd|unknown|unavailable|pending|false|true|not\\s*provided',
  `(?:${SUBJECTS})?(?:未提供|未確認|未辨識|未公告|尚未確認|尚未公告)`,
  '等待最新公告',
].join('|');
const PLACEHOLDER = new RegExp(`^(?:${NOTHING_KNOWN})?$`, 'i');

/** The trimmed text, or nothing when all it says is that something is not known. */
export function cleanPlaceholder(text: unknown): string {
  const clean = String(text ?? '')
    .normalize('NFKC')
    .trim();
  return PLACEHOLDER.test(clean) ? '' : clean;
}
