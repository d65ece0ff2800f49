// Attributes that identify an item of a list, in order of priority.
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

/** The markup that an element was last changed to, and a watch on changes by other code. */
type Render = { markup: string; content: ContentWatch };
const lastRenders = new WeakMap<Element, Render>();

/**
 * Elements that update themselves and must not be replaced. Each key is an attribute of the `<slot>` that marks the
 * element's position in the markup.
 */
export type PreservedElements = Readonly<Record<string, Element | undefined>>;
const NOTHING_PRESERVED: PreservedElements = {};

/**
 * Changes the children of an element to match new markup. Nodes with the same key are kept, and with them focus, scroll
 * positions, transitions and loaded images. Does nothing if neither the markup nor the element has changed. Slots in
 * the markup are replaced by the elements in `preserved`, which stay unchanged.
 */
export function morphHTML(element: Element, markup: string, preserved: PreservedElements = NOTHING_PRESERVED): void {
  const last = lastRenders.get(element);
  if (last?.markup === markup && !last.content.hasChanged()) return;
  const template = element.ownerDocument.createElement('template');
  template.innerHTML = markup;
  const focused = element.ownerDocument.activeElement as HTMLElement | null;
  patchChildren(element, template.content, preserved);
  // Moving an element in the document removes the focus from it, so it gets the focus back here.
  if (focused && focused !== element.ownerDocument.activeElement && element.contains(focused))
    focused.focus({ preventScroll: true });
  const content = last?.content ?? watchContent(element);
  content.reset();
  lastRenders.set(element, { markup, content });
}

type ContentWatch = ReturnType<typeof watchContent>;

/**
 * Detects changes that other code makes within an element. Comparing `innerHTML` instead would copy every embedded
 * image.
 */
function watchContent(element: Element) {
  let changed = false;
  const noteChanges = (records: readonly MutationRecord[]) => {
    changed ||= records.some(({ type, target }) => type !== 'attributes' || target !== element);
  };
  const observer = new element.ownerDocument.defaultView!.MutationObserver(noteChanges);
  observer.observe(element, { subtree: true, childList: true, characterData: true, attributes: true });
  return {
    hasChanged(): boolean {
      noteChanges(observer.takeRecords());
      return changed;
    },
    reset(): void {
      observer.takeRecords();
      changed = false;
    },
  };
}

/** If the node is a `<slot>`, returns the preserved element that belongs in its place. Otherwise returns undefined. */
function findPreservedElementFor(node: Node, preserved: PreservedElements): Element | undefined {
  if (node.nodeName !== 'SLOT') return undefined;
  const slot = node as Element;
  return Object.entries(preserved).find(([attribute]) => slot.hasAttribute(attribute))?.[1];
}

const isPreserved = (node: Node | null, preserved: PreservedElements): boolean =>
  preserved !== NOTHING_PRESERVED && Object.values(preserved).includes(node as Element);

/** Makes the children of an existing node equal to those of the template, which comes from the new markup. */
function patchChildren(existing: Node, template: Node, preserved: PreservedElements): void {
  const templateKeys = Array.from(template.childNodes, keyOf);
  removeObsoleteChildren(existing, template, new Set(templateKeys), preserved);
  const remainingByKey = indexByKey(existing, preserved);
  let cursor = existing.firstChild;
  for (const [index, templateChild] of template.childNodes.entries()) {
    const key = templateKeys[index]!;
    const preservedElement = findPreservedElementFor(templateChild, preserved);
    const reusedChild = preservedElement ?? findReusableChild(templateChild, key);
    if (!reusedChild) {
      existing.insertBefore(cloneWithFilledSlots(templateChild, preserved), cursor);
      continue;
    }
    remainingByKey.delete(key); // So that a second item with the same key gets an element of its own.
    if (reusedChild === cursor) cursor = cursor.nextSibling;
    else existing.insertBefore(reusedChild, cursor);
    if (!preservedElement) patchNode(reusedChild, templateChild, preserved);
  }
  while (cursor) {
    const removed = cursor;
    cursor = cursor.nextSibling;
    existing.removeChild(removed);
  }

  function findReusableChild(templateChild: Node, key: string): Node | undefined {
    const childAtCursor = isPreserved(cursor, preserved) ? null : cursor;
    const candidate = key ? remainingByKey.get(key) : childAtCursor;
    return candidate && isSameKind(candidate, templateChild, key) ? candidate : undefined;
  }
}

/** Copies a node of the template, and puts the preserved elements in place of the slots in it. */
function cloneWithFilledSlots(template: Node, preserved: PreservedElements): Node {
  const node = template.cloneNode(true);
  if (preserved === NOTHING_PRESERVED || node.nodeType !== 1) return node;
  for (const slot of (node as Element).querySelectorAll('slot')) {
    const preservedElement = findPreservedElementFor(slot, preserved);
    if (preservedElement) slot.replaceWith(preservedElement);
  }
  return node;
}

/**
 * Removes the children that the new markup no longer contains. Call it before the children are put in order. Otherwise
 * all children after a removed one would have to be moved.
 */
function removeObsoleteChildren(
  existing: Node,
  template: Node,
  templateKeys: ReadonlySet<string>,
  preserved: PreservedElements,
): void {
  function isNeededByTemplate(child: Node): boolean {
    if (isPreserved(child, preserved))
      return Array.from(template.childNodes).some((node) => findPreservedElementFor(node, preserved) === child);
    const key = keyOf(child);
    const canBeChangedIntoAnyNode = key === '';
    return canBeChangedIntoAnyNode || templateKeys.has(key);
  }
  for (const child of [...existing.childNodes]) if (!isNeededByTemplate(child)) existing.removeChild(child);
}

/** Returns the first child for each key. */
function indexByKey(parent: Node, preserved: PreservedElements): Map<string, Node> {
  const childrenByKey = new Map<string, Node>();
  for (const child of parent.childNodes) {
    const key = keyOf(child);
    if (key && !childrenByKey.has(key) && !isPreserved(child, preserved)) childrenByKey.set(key, child);
  }
  return childrenByKey;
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

function isSameKind(candidate: Node, template: Node, key: string): boolean {
  return (
    candidate.nodeType === template.nodeType && candidate.nodeName === template.nodeName && keyOf(candidate) === key
  );
}

function patchNode(existing: Node, template: Node, preserved: PreservedElements): void {
  if (existing.nodeType !== 1) {
    if (existing.nodeValue !== template.nodeValue) existing.nodeValue = template.nodeValue;
    return;
  }
  patchAttributes(existing as Element, template as Element);
  patchChildren(existing, template, preserved);
}

function patchAttributes(existing: Element, template: Element): void {
  const keptAttributes = tailImageAttributesToKeep(existing, template);
  for (const name of existing.getAttributeNames())
    if (!template.hasAttribute(name) && !keptAttributes.includes(name)) existing.removeAttribute(name);
  for (const name of template.getAttributeNames()) {
    const value = template.getAttribute(name)!;
    if (existing.getAttribute(name) !== value && !keptAttributes.includes(name)) existing.setAttribute(name, value);
  }
}

const NO_ATTRIBUTES: readonly string[] = [];

/**
 * Returns the attributes of an airline's tail image that an update must not change. `observeTailArtwork` replaces its
 * `src` by that of a fin image, and keeps the original URL in `data-tail-source`. The fin image stays while the markup
 * has the same URL. For a new URL, `observeTailArtwork` updates `data-tail-source` itself.
 */
function tailImageAttributesToKeep(image: Element, template: Element): readonly string[] {
  const tailUrl = image.classList.contains('tail-artwork') ? image.getAttribute('data-tail-source') : null;
  if (tailUrl === null) return NO_ATTRIBUTES;
  const hasSameTail = template.getAttribute('src') === tailUrl;
  return hasSameTail ? ['src', 'data-tail-source'] : ['data-tail-source'];
}
