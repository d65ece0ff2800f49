// What names an item of a list that is rendered again with every poll, in the order in which they are tried.
const KEY_ATTRIBUTES = [
  'data-flight',
  'data-metro-train',
  'data-metro-station',
  'data-wenhu-train',
  'data-khh-train',
  'data-parked-key',
  'data-arrived-flight',
  'data-schedule',
] as const;

type Patch = { markup: string; content: ContentWatch };
const lastPatches = new WeakMap<Element, Patch>();

/** Elements that draw themselves, by the attribute of the `<slot>` that holds their place in the markup. */
export type Guests = Readonly<Record<string, Element | undefined>>;
const NO_GUESTS: Guests = {};

/**
 * Brings the children of an element to new markup and keeps every node whose key is unchanged, so that focus,
 * scroll positions, running transitions and loaded pictures survive. The same markup again is not even parsed.
 * A guest stays as it is, and where it is; a slot without one stays empty.
 */
export function morphHTML(element: Element, markup: string, guests: Guests = NO_GUESTS): void {
  const last = lastPatches.get(element);
  if (last?.markup === markup && !last.content.hasChanged()) return;
  const template = element.ownerDocument.createElement('template');
  template.innerHTML = markup;
  const focused = element.ownerDocument.activeElement as HTMLElement | null;
  patchChildren(element, template.content, guests);
  // A row that moves loses the focus on its way.
  if (focused && focused !== element.ownerDocument.activeElement && element.contains(focused))
    focused.focus({ preventScroll: true });
  const content = last?.content ?? watchContent(element);
  content.reset();
  lastPatches.set(element, { markup, content });
}

type ContentWatch = ReturnType<typeof watchContent>;

/** Tells whether anybody else has changed what is in an element. To compare its text would copy every picture in it. */
function watchContent(element: Element) {
  let changed = false;
  const note = (records: readonly MutationRecord[]) => {
    changed ||= records.some(({ type, target }) => type !== 'attributes' || target !== element);
  };
  const observer = new element.ownerDocument.defaultView!.MutationObserver(note);
  observer.observe(element, { subtree: true, childList: true, characterData: true, attributes: true });
  return {
    hasChanged(): boolean {
      note(observer.takeRecords());
      return changed;
    },
    reset(): void {
      observer.takeRecords();
      changed = false;
    },
  };
}

const slotted = (node: Node, guests: Guests): Element | undefined =>
  node.nodeName === 'SLOT' ? guests[(node as Element).getAttributeNames()[0]!] : undefined;

const isGuest = (node: Node | null, guests: Guests): boolean =>
  guests !== NO_GUESTS && Object.values(guests).includes(node as Element);

function patchChildren(live: Node, wanted: Node, guests: Guests): void {
  const kept = indexByKey(live, wanted, guests);
  let cursor = live.firstChild;
  for (const next of wanted.childNodes) {
    const key = keyOf(next);
    const guest = slotted(next, guests);
    const candidate = guest ?? (key ? kept.get(key) : isGuest(cursor, guests) ? null : cursor);
    if (!guest && (!candidate || !isSameKind(candidate, next, key))) {
      live.insertBefore(newNode(next, guests), cursor);
      continue;
    }
    kept.delete(key); // two items with one key stay two items
    if (candidate === cursor) cursor = cursor!.nextSibling;
    else live.insertBefore(candidate!, cursor);
    if (!guest) patchNode(candidate!, next, guests);
  }
  while (cursor) {
    const gone = cursor;
    cursor = cursor.nextSibling;
    live.removeChild(gone);
  }
}

function newNode(wanted: Node, guests: Guests): Node {
  const node = wanted.cloneNode(true);
  if (guests !== NO_GUESTS && node.nodeType === 1)
    for (const slot of (node as Element).querySelectorAll('slot')) slot.replaceWith(slotted(slot, guests) ?? slot);
  return node;
}

/** Indexes the keyed children that stay and drops the others first: removing the top row then moves no other row. */
function indexByKey(live: Node, wanted: Node, guests: Guests): Map<string, Node> {
  const kept = new Map<string, Node>();
  if (!live.firstChild) return kept;
  const wantedKeys = new Set<string>();
  const invited = new Set<Node | undefined>();
  for (const next of wanted.childNodes) {
    wantedKeys.add(keyOf(next));
    invited.add(slotted(next, guests));
  }
  for (let child = live.firstChild as Node | null; child; ) {
    const key = keyOf(child);
    const following: Node | null = child.nextSibling;
    if (isGuest(child, guests)) {
      if (!invited.has(child)) live.removeChild(child);
    } else if (key && !wantedKeys.has(key)) live.removeChild(child);
    else if (key && !kept.has(key)) kept.set(key, child);
    child = following;
  }
  return kept;
}

function keyOf(node: Node): string {
  if (node.nodeType !== 1) return '';
  const element = node as Element;
  if (element.id) return element.id;
  for (const name of KEY_ATTRIBUTES) {
    const value = element.getAttribute(name);
    if (value) return value;
  }
  return '';
}

function isSameKind(candidate: Node, next: Node, key: string): boolean {
  return candidate.nodeType === next.nodeType && candidate.nodeName === next.nodeName && keyOf(candidate) === key;
}

function patchNode(live: Node, next: Node, guests: Guests): void {
  if (live.nodeType !== 1) {
    if (live.nodeValue !== next.nodeValue) live.nodeValue = next.nodeValue;
    return;
  }
  patchAttributes(live as Element, next as Element);
  patchChildren(live, next, guests);
}

function patchAttributes(live: Element, next: Element): void {
  // A prepared tail picture replaced the source that the markup names; it stays until the markup names another one.
  const preparedFrom = live.classList.contains('tail-artwork') ? live.getAttribute('data-tail-source') : null;
  for (const name of live.getAttributeNames()) {
    if (next.hasAttribute(name) || (name === 'data-tail-source' && preparedFrom !== null)) continue;
    live.removeAttribute(name);
  }
  for (const name of next.getAttributeNames()) {
    const value = next.getAttribute(name)!;
    if (live.getAttribute(name) === value || (name === 'src' && value === preparedFrom)) continue;
    live.setAttribute(name, value);
  }
}
