import type { NativeRowStyle, NativeTransportRow } from './records';

export type StyleFallbacks = Partial<Omit<NativeRowStyle, 'color' | 'background' | 'borderColor' | 'textAlign'>>;

/**
 * Converts elements of the web page to the rows of which the native page consists. Create a new reader for each update
 * of the native page, because a reader caches the styles that it has read.
 */
export type NativeRowReader = {
  rowsOf(element: Element | null | undefined): NativeTransportRow[];
  childRows(element: Element | null | undefined): NativeTransportRow[];
  styleOf(element: Element | null, fallbacks?: StyleFallbacks): NativeRowStyle;
  idOf(control: Element): string;
};

const DEFAULT_STYLE = {
  fontSize: 14,
  fontWeight: 400,
  lineHeight: 21,
  radius: 12,
  height: 48,
  borderWidth: 1,
  gap: 14,
  paddingTop: 10,
  paddingSide: 14,
};
const ROW_HEIGHT_LIMITS = { min: 32, max: 88 };

export function rowStyleOf(computed: Partial<CSSStyleDeclaration>, fallbacks: StyleFallbacks = {}): NativeRowStyle {
  function readNumber(name: keyof typeof DEFAULT_STYLE, value = ''): number {
    const parsed = Number.parseFloat(value);
    return Number.isFinite(parsed) ? parsed : (fallbacks[name] ?? DEFAULT_STYLE[name]);
  }
  return {
    fontSize: readNumber('fontSize', computed.fontSize),
    fontWeight: readNumber('fontWeight', computed.fontWeight),
    lineHeight: readNumber('lineHeight', computed.lineHeight),
    radius: readNumber('radius', computed.borderRadius),
    height: Math.min(Math.max(readNumber('height', computed.minHeight), ROW_HEIGHT_LIMITS.min), ROW_HEIGHT_LIMITS.max),
    borderWidth: readNumber('borderWidth', computed.borderTopWidth),
    gap: readNumber('gap', computed.rowGap),
    paddingTop: readNumber('paddingTop', computed.paddingTop),
    paddingSide: readNumber('paddingSide', computed.paddingLeft),
    color: computed.color ?? '',
    background: computed.backgroundColor ?? '',
    borderColor: computed.borderTopColor ?? '',
    textAlign: computed.textAlign || 'start',
  };
}

export const textOf = (node: Node | null | undefined): string => (node?.textContent ?? '').replace(/\s+/g, ' ').trim();
export const textIn = (element: Element, selector: string): string => textOf(element.querySelector(selector));
export const ariaLabelOf = (element: Element): string => element.getAttribute('aria-label') ?? '';

/** Parses the JSON text in an attribute of the element. Returns null if it is missing or invalid. */
export function jsonIn(element: Element, attribute: string): object | null {
  try {
    return JSON.parse(element.getAttribute(attribute) ?? 'null');
  } catch {
    return null;
  }
}
