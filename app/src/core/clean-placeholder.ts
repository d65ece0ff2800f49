const UNKNOWN_SUBJECTS = '日期|時間|來源時間|機型|地點|航線|機場|航廈|航空公司|班號|航班';
const UNKNOWN_WORDS = [
  '[-—–]+',
  'null|none|undefined|n/a|tbd|unknown|unavailable|pending|false|true|not\\s*provided',
  `(?:${UNKNOWN_SUBJECTS})?(?:未提供|未確認|未辨識|未公告|尚未確認|尚未公告)`,
  '等待最新公告',
].join('|');
const PLACEHOLDER = new RegExp(`^(?:${UNKNOWN_WORDS})?$`, 'i');

/** Returns the trimmed text, or an empty one if it only says that something is unknown, such as "N/A" or "機型未提供". */
export function cleanPlaceholder(text: unknown): string {
  const trimmed = String(text ?? '')
    .normalize('NFKC')
    .trim();
  const isPlaceholder = PLACEHOLDER.test(trimmed);
  return isPlaceholder ? '' : trimmed;
}
