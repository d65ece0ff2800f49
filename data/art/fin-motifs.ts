// Simple motifs for the tail fins of aircraft, as SVG elements in a box of 100 × 80. The fin's leading edge runs from
// (2, 78) to (60, 10), and its centre is at (62, 39). None of the motifs is an airline's own logo.

const CENTRE = [62, 39] as const;
const FIN_LEADING_EDGE_DEG = 49.5; // angle between the fin's leading edge and the horizontal

const drawPath = (d: string, fill: string) => `<path d="${d}" fill="${fill}"/>`;
const drawLine = (d: string, colour: string, width: number) =>
  `<path d="${d}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round"/>`;
const placeAtCentre = (rotationDeg: number, drawing: string) =>
  `<g transform="translate(${CENTRE.join(' ')}) rotate(${rotationDeg})">${drawing}</g>`;

/** Stripes parallel to the fin's leading edge. The first colour is the rearmost stripe. */
function stripes(...colours: string[]): string {
  const rectangles = colours.map(
    (colour, i) => `<rect x="-70" y="${16 - i * 12}" width="140" height="7.5" fill="${colour}"/>`,
  );
  return placeAtCentre(-FIN_LEADING_EDGE_DEG, rectangles.join(''));
}

/** One crescent for each colour, curving upwards to the rear edge of the fin. */
function crescents(...colours: string[]): string {
  return colours
    .map((colour, i) => {
      const crescent = drawPath('M8 72Q60 62 92 6L99 2Q84 66 8 72Z', colour);
      return `<g transform="translate(${i * 6} ${i * 15})">${crescent}</g>`;
    })
    .join('');
}

/** A sun with a curved line across it. */
function sun(discColour: string, curveColour = '#fff'): string {
  const disc = `<circle r="19" fill="${discColour}"/>`;
  return placeAtCentre(
    -FIN_LEADING_EDGE_DEG,
    `${disc}<path d="M-22 4Q0-5 22 4" fill="none" stroke="${curveColour}" stroke-width="4"/>`,
  );
}

/** A sun with rays above the horizon. */
function sunrise(sunColour: string, groundColour: string): string {
  const rays = Array.from(
    { length: 9 },
    (_, i) => `<path d="M-2.2-17 0-36 2.2-17Z" transform="rotate(${i * 24 - 96})"/>`,
  );
  const disc = `<g transform="translate(61 52)" fill="${sunColour}"><circle r="13"/>${rays.join('')}</g>`;
  return disc + drawPath('M0 80V56H100V80Z', groundColour);
}

type Flower = {
  petalColour: string;
  middleColour: string;
  centre: readonly [x: number, y: number];
  petalAnglesDeg: readonly number[];
};

function flower({ petalColour, middleColour, centre, petalAnglesDeg }: Flower): string {
  const petals = petalAnglesDeg.map(
    (angle) => `<path d="M0 0C-11-8-9-21 0-23C9-21 11-8 0 0Z" transform="rotate(${angle})"/>`,
  );
  return `<g transform="translate(${centre.join(' ')}) scale(1.12)"><g fill="${petalColour}" stroke="${middleColour}" stroke-width="1.6">${petals.join('')}</g><circle r="3.6" fill="${middleColour}"/></g>`;
}

const lotus = (petalColour: string, middleColour: string) =>
  flower({ petalColour, middleColour, centre: [57, 50], petalAnglesDeg: [-75, -37.5, 0, 37.5, 75] });
const blossom = (petalColour: string, middleColour: string) =>
  flower({ petalColour, middleColour, centre: [60, 39], petalAnglesDeg: [0, 90, 180, 270] });

function peaks(backColour: string, frontColour: string): string {
  return (
    drawPath('M20 80 58 30 72 48 84 34 110 80Z', backColour) + drawPath('M0 80 34 50 52 66 70 52 96 80Z', frontColour)
  );
}

function waves(...colours: string[]): string {
  return colours
    .map((colour, i) => {
      const y = 34 + i * 14;
      return drawPath(`M0 ${y + 8}C22 ${y - 8} 36 ${y - 4} 54 ${y + 4}S84 ${y + 10} 100 ${y - 8}V80H0Z`, colour);
    })
    .join('');
}

/** Rays that spread across the tail fin from the lower end of its trailing edge. */
function fan(...colours: string[]): string {
  return colours
    .map((colour, i) => {
      const angleDeg = -116 + i * 21;
      return `<path d="M0 0 84-7 84 7Z" fill="${colour}" transform="translate(72 80) rotate(${angleDeg})"/>`;
    })
    .join('');
}

/** A gliding bird, seen from the side. */
function glider(colour: string): string {
  return drawPath('M26 50Q46 28 60 42Q70 22 95 16Q80 28 72 46Q66 58 56 56Q48 44 26 50Z', colour);
}

function chevrons(...colours: string[]): string {
  return colours
    .map((colour, i) => drawPath(`M${28 + i * 17} 62 ${52 + i * 17} 20 ${62 + i * 17} 20 ${54 + i * 17} 62Z`, colour))
    .join('');
}

/** Three triangles that fill the fin. */
function facets(topColour: string, rearColour: string, bottomColour: string): string {
  return (
    drawPath('M66 3 98 3 52 40Z', topColour) +
    drawPath('M98 3 72 78 52 40Z', rearColour) +
    drawPath('M52 40 72 78 2 78Z', bottomColour)
  );
}

/** A ring and an arrowhead that flies up through it. */
function ascent(ringColour: string, dartColour: string): string {
  const circle = `<circle r="18" fill="none" stroke="${ringColour}" stroke-width="3.6"/>`;
  return placeAtCentre(0, circle) + drawPath('M46 51 80 24 64 50 60 42Z', dartColour);
}

function globe(colour: string): string {
  const shape = `<circle r="21"/><ellipse rx="9" ry="21"/><path d="M-21 0H21M-18-11H18M-18 11H18"/>`;
  return placeAtCentre(20, `<g fill="none" stroke="${colour}" stroke-width="2.6">${shape}</g>`);
}

function leaf(leafColour: string, veinColour: string): string {
  const veins = 'M0 24V-18M0 10-9 0M0 10 9 0M0-1-7-9M0-1 7-9';
  const shape = `<path d="M0 20C-20 10-15-12 0-25C15-12 20 10 0 20Z" fill="${leafColour}"/>`;
  return placeAtCentre(24, `${shape}<path d="${veins}" fill="none" stroke="${veinColour}" stroke-width="2"/>`);
}

function star(starColour: string, trailColour?: string): string {
  const shape = `<path d="M0-24Q3-4 22 0Q3 4 0 24Q-3 4-22 0Q-3-4 0-24Z" fill="${starColour}"/>`;
  return (trailColour ? drawLine('M14 76Q40 66 54 46', trailColour, 5) : '') + placeAtCentre(14, shape);
}

function bubbles(largeColour: string, mediumColour: string, smallColour: string): string {
  const circle = (x: number, y: number, r: number, fill: string) =>
    `<circle cx="${x}" cy="${y}" r="${r}" fill="${fill}"/>`;
  return circle(58, 48, 17, largeColour) + circle(78, 24, 10, mediumColour) + circle(34, 68, 7, smallColour);
}

/** Arched windows of a palace. */
function arches(frameColour: string, insideColour: string): string {
  const arch = (x: number, y: number, size: number, fill: string) =>
    `<path d="M-6 8V-1Q-6-7 0-11Q6-7 6-1V8Z" transform="translate(${x} ${y}) scale(${1.35 * size})" fill="${fill}"/>`;
  return [
    [78, 22],
    [58, 43],
    [37, 64],
  ]
    .map(([x = 0, y = 0]) => arch(x, y, 1.15, frameColour) + arch(x, y + 1, 0.6, insideColour))
    .join('');
}

/** A crown: a band with round jewels above it. */
function diadem(colour: string): string {
  const jewels = [40, 53, 66, 79].map((x) => `<circle cx="${x}" cy="${33 + Math.abs(x - 59.5) * 0.12}" r="4.2"/>`);
  return `<g fill="${colour}">${jewels.join('')}<path d="M30 43H84L81 54H20Z"/></g>`;
}

function kite(upperColour: string, lowerColour: string): string {
  return placeAtCentre(30, `${drawPath('M0-26 15-4H-15Z', upperColour)}${drawPath('M-15-1H15L0 24Z', lowerColour)}`);
}

/** Concentric arcs, like ripples or a curled fern. */
function ripples(...colours: string[]): string {
  return colours
    .map((colour, i) =>
      drawLine(`M${30 + i * 9} 70A${36 - i * 9} ${36 - i * 9} 0 1 1 ${88 - i * 2} ${50 - i * 2}`, colour, 5),
    )
    .join('');
}

export const motifs = {
  arches,
  ascent,
  blossom,
  bubbles,
  chevrons,
  crescents,
  diadem,
  facets,
  fan,
  glider,
  globe,
  kite,
  leaf,
  lotus,
  peaks,
  ripples,
  star,
  stripes,
  sun,
  sunrise,
  waves,
} satisfies Record<string, (...colours: string[]) => string>;
