type RailSystemRecord = { name: string; english: string; lines: Record<string, { name: string; color: string }> };

export const railSystems = {
  taoyuan: { name: '桃園捷運', english: 'Taoyuan Metro', lines: { A: { name: '機場線', color: '#a13bbd' } } },
  taipei: {
    name: '臺北捷運',
    english: 'Taipei Metro',
    lines: {
      BR: { name: '文湖線', color: '#9a6c3b' },
      R: { name: '淡水信義線', color: '#d64148' },
      G: { name: '松山新店線', color: '#318d68' },
      O: { name: '中和新蘆線', color: '#e7a130' },
      BL: { name: '板南線', color: '#2987bd' },
    },
  },
  kaohsiung: {
    name: '高雄捷運',
    english: 'Kaohsiung Metro',
    lines: {
      R: { name: '紅線', color: '#be4349' },
      O: { name: '橘線', color: '#df8e32' },
      C: { name: '環狀輕軌線', color: '#70a34d' },
    },
  },
  apm: {
    name: '航廈電車',
    english: 'Taoyuan Airport Skytrain',
    lines: { N: { name: '北線', color: '#367fbd' }, S: { name: '南線', color: '#367fbd' } },
  },
} satisfies Record<string, RailSystemRecord>;

export type RailSystem = keyof typeof railSystems;
export type RailIdentity = { name: string; line: string; english: string; color: string; title: string };

export const SERVICE_NAMES: Record<string, string> = { express: '直達車', commuter: '普通車' };
/** Last stations of each line, for direction 0 and direction 1. */
const KAOHSIUNG_TERMINI: Record<string, [string, string]> = { R: ['岡山車站', '小港'], O: ['大寮', '哈瑪星'] };

const stripDirectionWords = (text: string | null | undefined): string =>
  (text ?? '')
    .trim()
    .replace(/^往\s*/, '')
    .replace(/\s*方向$/, '');

function formatDestination(destination: string | undefined): string {
  const place = stripDirectionWords(destination);
  return place && `往${place}`;
}

const joinWords = (...words: (string | undefined)[]) => words.filter(Boolean).join(' ');

/** Returns the names and the colour with which a line is shown. */
export function railIdentity(system: RailSystem, line: string, destination = ''): RailIdentity {
  const record: RailSystemRecord | undefined = railSystems[system];
  if (!record?.lines || !Object.hasOwn(record.lines, line)) throw new Error('Unknown rail identity');
  const { name, english } = record;
  const { name: lineName, color } = record.lines[line];
  const title = joinWords(name, system === 'apm' ? '' : lineName, formatDestination(destination));
  return { name, line: lineName, english, color, title };
}

export const serviceHeadline = (destination: string | undefined, serviceType = ''): string =>
  joinWords(SERVICE_NAMES[serviceType], formatDestination(destination));

/** Marks an element with its line, so that the style sheet can colour it. */
export function applyRailIdentity<Target extends HTMLElement>(
  element: Target,
  system: RailSystem,
  line: string,
): Target {
  element.style.setProperty('--rail-color', railIdentity(system, line).color);
  element.dataset['railSystem'] = system;
  element.dataset['railLine'] = line;
  return element;
}

/**
 * Returns the name of the last station in a train's direction. For the light rail, which is a circle, that of the next.
 */
export function kaohsiungTerminusName(
  { line, direction, next: nextStationId }: { line: string; direction?: number | boolean; next?: string | undefined },
  stations: readonly { id: string; name: string }[] = [],
): string {
  const terminus = KAOHSIUNG_TERMINI[line]?.[direction ? 1 : 0];
  return terminus ?? (stations.find(({ id }) => id === nextStationId)?.name || nextStationId || '下一站');
}
