/*
 * Composes the stacked logo, the app icon and the logo of the radio service as SVG text and writes
 * them as static files, the icon as a PNG. Logo and icon share one symbol that is drawn in a box
 * of 100 units and scaled to its place. The app's name is assembled from stroked letter paths, and
 * the sum of their widths is used to centre it under the symbol.
 */
import sharp from 'sharp';
import { writeStatic } from './files';

// The logo's symbol, in a box of 100 × 100: a quill that climbs like an aircraft over the shoreline of a bay.
const VANE = 'M27 73C23 42 49 15 90 9C88 27 82 40 74 49L61 50L69 55C60 64 50 69 44 70L35 66L38 72Q32 73.5 27 73Z';
const BAY = 'M27 91C36 83 44 83 52 88S70 95 90 82';

/**
 * The mask keeps what is under white and hides what is under black, so the slit in the quill is
 * transparent and shows the background. Without `water`, the bay has the symbol's colour.
 */
const drawSymbol = (colour: string, water = colour) => `
  <mask id="slit"><rect width="100" height="100" fill="#fff"/><path d="M29 70C42 54 56 40 74 25" stroke="#000" stroke-width="2.6" fill="none" stroke-linecap="round"/></mask>
  <path d="${VANE}" fill="${colour}" mask="url(#slit)"/>
  <path d="M12 91Q19 81 27 72" stroke="${colour}" stroke-width="3.6" fill="none" stroke-linecap="round"/>
  <path d="${BAY}" stroke="${water}" stroke-width="4.4" fill="none" stroke-linecap="round"/>`;

// The app's name, drawn with lines of equal width. Letters stand on the baseline at y = 0 and consist of circles with
// radius R. y increases downwards.
const R = 100;
const LINE = 40;
/**
 * Measured between the centres of the lines. Half a line on either side takes up 40 of it, so 40
 * units remain visible.
 */
const GAP = 80;
const ASCENT = -2.95 * R;

const CAPITAL_R = 1.4 * R;
/**
 * Two half circles, because an SVG arc that ends where it starts draws nothing.
 */
const CIRCLE = `M0 ${-R}A${R} ${R} 0 1 1 ${2 * R} ${-R}A${R} ${R} 0 1 1 0 ${-R}`;
const CUP = `M0 ${-2 * R}V${-R}A${R * 0.86} ${R} 0 0 0 ${1.72 * R} ${-R}V${-2 * R}`;
const LETTERS: Record<string, { width: number; path: string }> = {
  Q: {
    width: 2 * CAPITAL_R,
    path: `M0 ${-CAPITAL_R}A${CAPITAL_R} ${CAPITAL_R} 0 1 1 ${2 * CAPITAL_R} ${-CAPITAL_R}A${CAPITAL_R} ${CAPITAL_R} 0 1 1 0 ${-CAPITAL_R}M${1.25 * CAPITAL_R} ${-0.62 * CAPITAL_R}L${2 * CAPITAL_R} ${0.06 * CAPITAL_R}`,
  },
  u: { width: 1.72 * R, path: `${CUP}M${1.72 * R} ${-R}V0` },
  i: { width: 0, path: `M0 ${-2 * R}V0M0 ${-2.8 * R}V${-2.79 * R}` },
  l: { width: 0, path: `M0 ${ASCENT}V0` },
  b: { width: 2 * R, path: `${CIRCLE}M0 ${ASCENT}V0` },
  a: { width: 2 * R, path: `${CIRCLE}M${2 * R} ${-2 * R}V0` },
  y: {
    width: 1.72 * R,
    path: `${CUP}M${1.72 * R} ${-R}V${-0.1 * R}A${0.86 * R} ${0.86 * R} 0 0 1 ${0.2 * R} ${0.42 * R}`,
  },
};

function drawWordmark(): { width: number; drawing: string } {
  // Half a line of space keeps the left edge of the first letter inside the drawing.
  let x = LINE / 2;
  const paths: string[] = [];
  for (const letter of 'Quillbay') {
    const { width, path } = LETTERS[letter]!;
    paths.push(`<path d="${path}" transform="translate(${x} 0)"/>`);
    x += width + GAP;
  }
  const drawing = `<g fill="none" stroke="#fff" stroke-width="${LINE}" stroke-linecap="round" stroke-linejoin="round">${paths.join('')}</g>`;
  // Takes off the gap after the last letter and adds the outer half of its line: 1684 - 80 + 20 =
  // 1624 for the present name.
  return { width: x - GAP + LINE / 2, drawing };
}

const LOGO = { width: 2159, height: 778 };

function drawLogo(): string {
  const { width, drawing } = drawWordmark();
  const scale = 0.9;
  const symbolSize = 390;
  // The baseline lies 92 units above the lower edge, which leaves room for the tail of the y.
  const wordmarkTransform = `translate(${(LOGO.width - width * scale) / 2} ${LOGO.height - 92}) scale(${scale})`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${LOGO.width}" height="${LOGO.height}" viewBox="0 0 ${LOGO.width} ${LOGO.height}">
  <g transform="translate(${(LOGO.width - symbolSize) / 2} 0) scale(${symbolSize / 100})">${drawSymbol('#fff')}</g>
  <g transform="${wordmarkTransform}">${drawing}</g></svg>\n`;
}

const appIcon = `<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512" viewBox="0 0 512 512">
  <linearGradient id="sky" x2="0.35" y2="1"><stop stop-color="#1b82c4"/><stop offset="1" stop-color="#0a3a63"/></linearGradient>
  <rect width="512" height="512" fill="url(#sky)"/>
  <g transform="translate(36 34) scale(4.3)">${drawSymbol('#fff', '#8fd0f5')}</g></svg>`;

// The name of the service that provides the radio of the control towers. The grey is readable on light and dark
// backgrounds.
const radioServiceLogo = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="302" viewBox="0 0 1280 302">
  <text x="10" y="236" textLength="1260" lengthAdjust="spacingAndGlyphs" font-family="sans-serif" font-size="236" font-weight="700" fill="#6f8794">Ferrowind</text></svg>\n`;

export async function writeLogos(log: (line: string) => void): Promise<void> {
  writeStatic('brand/quillbay-stacked-white.svg', drawLogo());
  writeStatic('brand/app-icon-20261030-512.png', await sharp(Buffer.from(appIcon)).png({ palette: true }).toBuffer());
  writeStatic('brand/ferrowind-logo.svg', radioServiceLogo);
  log('brand: logo and app icon');
}
