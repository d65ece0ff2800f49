import type { NativeRowStyle, NativeTransportRow } from './records';

export type StyleFallbacks = Partial<Omit<NativeRowStyle, 'color' | 'background' | 'borderColor' | 'textAlign'>>;

/** One pass over the page, as the rules for its rows see it. */
export type RowReader = {
  rowsOf(element: Element | null | undefined): NativeTransportRow[];
  childRows(element: Element | null | undefined): NativeTransportRow[];
  styleOf(element: Element | null, fallbacks?: StyleFallbacks): NativeRowStyle;
  idOf(control: Element): string;
};

const GENERAL = {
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
const HEIGHT = { min: 32, max: 88 };

export function rowStyleOf(computed: Partial<CSSStyleDeclaration>, fallbacks: StyleFallbacks = {}): NativeRowStyle {
  function number(name: keyof typeof GENERAL, value = ''): number {
    const read = Number.parseFloat(value);
    return Number.isFinite(read) ? read : (fallbacks[name] ?? GENERAL[name]);
  }
  return {
    fontSize: number('fontSize', computed.fontSize),
    fontWeight: number('fontWeight', computed.fontWeight),
    lineHeight: number('lineHeight', computed.lineHeight),
    radius: number('radius', computed.borderRadius),
    height: Math.min(Math.max(number('height', computed.minHeight), HEIGHT.min), HEIGHT.max),
    borderWidth: number('borderWidth', computed.borderTopWidth),
    gap: number('gap', computed.rowGap),
    paddingTop: number('paddingTop', computed.paddingTop),
    paddingSide: number('paddingSide', computed.paddingLeft),
    color: computed.color ?? '',
    background: computed.backgroundColor ?? '',
    borderColor: computed.borderTopColor ?? '',
    textAlign: computed.textAlign || 'start',
  };
}

export const textOf = (node: Node | null | undefined): string => (node?.textContent ?? '').replace(/\s+/g, ' ').trim();
export const textIn = (element: Element, selector: string): string => textOf(element.querySelector(selector));
export const ariaLabelOf = (element: Element): string => element.getAttribute('aria-label') ?? '';

/** The record that the markup carries for the native side; none when it is absent or unreadable. */
export function jsonIn(element: Element, attribute: string): object | null {
  try {
    return JSON.parse(element.getAttribute(attribute) ?? 'null');
  } catch {
    return null;
  }
}
