/** What the operations bar says about the live data, while there is something to say. */
const CONNECTION_NOTES = {
  offline: '離線地圖 · 即時資料未更新',
  refused: '資料來源暫不可用',
  failed: '離線地圖 · 連線暫不可用',
  live: '',
} as const;

export type ConnectionState = keyof typeof CONNECTION_NOTES;

/** Requests may report before the page shows the note; it then starts with what they said last. */
export function createConnectionNote() {
  const element = document.createElement('span');
  element.id = 'app-connection';
  element.role = 'status';
  element.hidden = true;

  function set(state: ConnectionState): void {
    const text = CONNECTION_NOTES[state];
    if (element.textContent === text) return;
    element.textContent = text;
    element.hidden = !text;
  }

  const mount = (): void => document.querySelector('#operations-bar .operations-toolbar')?.after(element);

  return { set, mount };
}

export type ConnectionNote = ReturnType<typeof createConnectionNote>;
