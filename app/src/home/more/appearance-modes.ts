/** Modes for the light or dark appearance, in the order of the More tab. */
export const APPEARANCE_MODES = {
  time: { label: '依時間', hint: '台灣時間 06:00–17:00 淺色，其餘時間深色' },
  system: { label: '跟隨系統', hint: '使用裝置的深淺色設定' },
  light: { label: '淺色', hint: '固定使用淺色外觀' },
  dark: { label: '深色', hint: '固定使用深色外觀' },
} as const;
