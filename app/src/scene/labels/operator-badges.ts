export type OperatorBadge = { phrases: RegExp; code: string; name: string };

/** Railway operators, recognised by the small text above the heading of the detail card. The first match counts. */
export const detailOperatorBadges: readonly OperatorBadge[] = [
  { phrases: /Taoyuan Metro|桃園捷運|桃園機場捷運/i, code: 'TYMC', name: '桃園機場捷運' },
  { phrases: /New Taipei Metro|新北捷運/i, code: 'NTMC', name: '新北捷運' },
  { phrases: /Taipei Metro|臺北捷運|台北捷運/i, code: 'TRTC', name: '臺北捷運' },
  { phrases: /Kaohsiung Metro|高雄捷運|高雄輕軌/i, code: 'KRTC', name: '高雄捷運' },
  { phrases: /Taiwan High Speed Rail|高鐵|THSR/i, code: 'THSR', name: '台灣高鐵' },
  { phrases: /Taiwan Rail|臺鐵|台鐵|\bTRA\b/i, code: 'TRA', name: '臺鐵' },
  { phrases: /Taichung Metro|臺中捷運|台中捷運/i, code: 'TMRT', name: '臺中捷運' },
];
