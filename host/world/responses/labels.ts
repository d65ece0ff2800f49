/** Texts in the responses which tell users that the data is simulated. */
export const DEMONSTRATION = {
  schedule: '示範班表（桌面主機模擬）',
  positions: '示範航機位置（桌面主機模擬）',
  positionsBackup: '示範備援接收（桌面主機模擬）',
  weather: '示範天氣（桌面主機模擬）',
  trains: '示範列車（桌面主機模擬）',
  buses: '示範客運（桌面主機模擬）',
  routes: '示範路線（桌面主機計算）',
  note: '桌面主機的模擬資料，不是實際航班或航機位置。',
} as const;
