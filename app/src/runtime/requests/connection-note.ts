/** Texts in the operations bar about the connection. Hidden while live data arrive. */
const CONNECTION_NOTES = {
  offline: '離線地圖 · 即時資料未更新',
  refused: '資料來源暫不可用',
  failed: '離線地圖 · 連線暫不可用',
  live: '',
} as const;

export type ConnectionState = keyof typeof CONNECTION_NOTES;

/** Creates the element that shows the state of the connection. `set` works before `mount` has added it to the page. */
export function createConnectionNote() {
  const element = document.createElement('span');
  element.id = 'app-connection';
  element.role = 'status';
  element.hidden = true;

  function setState(state: ConnectionState): void {
    const text = CONNECTION_NOTES[state];
    if (element.textContent === text) return;
    element.textContent = text;
    element.hidden = !text;
  }

  const mount = (): void => document.querySelector('#operations-bar .operations-toolbar')?.after(element);

  return { set: setState, mount };
}

export type ConnectionNote = ReturnType<typeof createConnectionNote>;
