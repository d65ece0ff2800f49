// Not built yet: the search over everything that a scene can select. The dialog stays closed.

export type SearchItem = {
  id: string;
  title: string;
  code: string;
  type: 'feature' | 'metro' | 'apm' | 'flight' | 'observation' | 'nationalTrain';
  keywords?: string;
};

export type SearchDialog = { open(): void; close(): void; refresh(): void };

/** Binds the page's search dialog; `items` is asked on every rendering. */
export function openSearchDialog(_items: () => SearchItem[], _select: (item: SearchItem) => void): SearchDialog {
  return { open() {}, close() {}, refresh() {} };
}
