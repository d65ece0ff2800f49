import type { ServiceFields } from './responses';

/** Lines by system and line code. `hasCssClass` is true if the style sheet has a class for the line's colour. */
const LINES: Readonly<Record<string, { name: string; color: string; hasCssClass?: true }>> = {
  'TRTC-BR': { name: '文湖線', color: '#9c6c32', hasCssClass: true },
  'TRTC-BL': { name: '板南線', color: '#0070bd', hasCssClass: true },
  'TRTC-G': { name: '松山新店線', color: '#008659', hasCssClass: true },
  'TRTC-O': { name: '中和新蘆線', color: '#f8b61c', hasCssClass: true },
  'TRTC-R': { name: '淡水信義線', color: '#cb2c30', hasCssClass: true },
  'TRTC-Y': { name: '環狀線', color: '#ffdb00' },
  'KRTC-R': { name: '紅線', color: '#e20b1c', hasCssClass: true },
  'KRTC-O': { name: '橘線', color: '#faa61a', hasCssClass: true },
  'KRTC-C': { name: '環狀輕軌', color: '#8dc63f' },
};
/** The lines that are recognised by their name in the label of a ride, if the ride has no line code. */
const LINES_IN_LABELS = ['TRTC-BR', 'TRTC-BL', 'TRTC-G', 'TRTC-O', 'TRTC-R'];
const AIRPORT_METRO_COLOR = '#8246af';
const SERVICE_NAMES: Readonly<Record<string, string>> = { express: '直達車', commuter: '普通車' };

/** Returns the id of the ride's line, or otherwise of its route, as the server sends it: BL, BL-1 or TRTC:BL-1. */
const lineOrRouteId = (ride: ServiceFields): string => String(ride.line || ride.route_id || '');

/** Returns the system in an id: TRTC for TRTC:BL-1:0:all. */
const systemOfId = (id: string | undefined): string => String(id ?? '').split(':')[0]!;

/** Returns the key of the ride's line in `LINES`: TRTC-BL for the system TRTC and the code TRTC:BL-1. */
function lineKey(system: string | undefined, ride: ServiceFields): string {
  const idWithoutSystem = lineOrRouteId(ride).replace(/^(?:TRTC|KRTC):/, '');
  const [lineCode] = idWithoutSystem.split('-');
  return `${system}-${lineCode}`;
}

const isExpressOrCommuter = ({ service_type = '' }: ServiceFields): boolean =>
  Object.hasOwn(SERVICE_NAMES, service_type);

/** Returns the name of the line, which only exists for metros in Taipei and Kaohsiung. */
function railLineName(ride: ServiceFields): string | undefined {
  const system = ride.system || systemOfId(ride.pattern_id || ride.route_id || ride.line);
  return LINES[lineKey(system, ride)]?.name;
}

/** The name of the train or line for travellers: 直達車, 板南線. Internal codes such as "A-4" are not shown. */
export function railServiceLabel(ride: ServiceFields): string {
  if (isExpressOrCommuter(ride)) return SERVICE_NAMES[ride.service_type!]!;
  const lineName = railLineName(ride);
  if (lineName) return lineName;
  const id = lineOrRouteId(ride);
  const isInternalCode = /^[A-Z]+-\d+$/.test(id);
  return id && !isInternalCode ? id : '捷運';
}

/** The CSS classes that colour the label of a line. */
export function railLineClass(ride: ServiceFields): string {
  if (isExpressOrCommuter(ride)) return ride.service_type!; // Also the name of its CSS class.
  const key = lineKey(ride.system || systemOfId(ride.pattern_id), ride);
  return LINES[key]?.hasCssClass ? `metro app-rail-line-${key.toLowerCase()}` : 'metro';
}

/** The colour of the ride's line, or empty if it has none. */
export function lineColor(ride: ServiceFields): string {
  const line = LINES[lineKey(ride.system, ride)];
  if (line) return line.color;
  if (ride.system === 'TYMC' || ride.operator?.id === 'TYMC') return AIRPORT_METRO_COLOR;
  const label = String(ride.route_label ?? '');
  const lineInLabel = LINES_IN_LABELS.map((key) => LINES[key]!).find(({ name }) => label.includes(name));
  return lineInLabel?.color ?? '';
}

const LIGHT_COLORS: readonly string[] = ['#f8b61c', '#ffdb00', '#faa61a', '#8dc63f'];

/** Whether text on the line's colour must be dark to be readable. */
export const isLightLineColor = (color: string): boolean => LIGHT_COLORS.includes(color);
