import { type AircraftPose, POSE_GROUND_Y } from '../../aircraft/motion/aircraft-pose';
import { isNumber, yawOfHeading } from '../../aircraft/motion/motion-units';
import { runwayEndInUse } from '../../aircraft/motion/runway/end';
import { runwayProjection } from '../../aircraft/motion/runway/evidence';
import { isGoAroundActive } from '../../aircraft/motion/runway/go-around';
import { runwaysOf } from '../../aircraft/motion/runway/runways';
import { speedReferenceLabel } from '../../aircraft/motion/track/observed-track';
import { describeAircraftModel } from '../../aircraft/types/model-description';
import { AIRPORT_FACTS } from '../../airports/facts';
import { taipeiClockFormat } from '../../core/taipei-time';
import { flightLabel } from '../../flights/flight-identity';
import { UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import { isClockOnlySchedule } from '../feed/scene-schedule';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import type { TrafficView } from '../traffic-view';
import { type GateDisplay, gateDisplay } from './schedule-texts';

/**
 * Texts of an aircraft's card by name. The text "code" is shown in the element with the id "selected-code", and so on.
 */
type FlightCardTexts = Record<
  | 'code'
  | 'location-kind'
  | 'airline'
  | 'identity'
  | 'appearance'
  | 'gate-label'
  | 'gate'
  | 'gate-note'
  | 'phase'
  | 'altitude-label'
  | 'altitude'
  | 'speed-label'
  | 'speed'
  | 'track'
  | 'runway'
  | 'observed'
  | 'render-time'
  | 'render-state'
  | 'callsign'
  | 'registration'
  | 'source-model'
  | 'squawk',
  string
>;

type CardSource = {
  traffic: TrafficView;
  aircraft: TrafficAircraft;
  pose: Partial<AircraftPose>;
  gate: GateDisplay;
  /** Metres above the ground. */
  height: number;
  /**
   * Whether the stands of the airport have numbers that differ from those of their gates. The card then always shows
   * the gate that the schedule names, and mentions the stand in a note.
   */
  standNumbersDifferFromGates: boolean;
  /** Whether a simulation moves the aircraft during its take-off or landing, or from the runway to its stand. */
  isManeuverSimulated: boolean;
  /** Whether a simulation moves the aircraft on the ground, because its reports have ended. */
  isTaxiingSimulated: boolean;
  haveReportsEnded: boolean;
  /** Seconds since the last report. */
  age: number;
};

export const NO_VALUE = '—';
export const clockText = (seconds: number | undefined): string =>
  isNumber(seconds) ? taipeiClockFormat.format(seconds * 1000) : NO_VALUE;

/** Returns the reported altitude in whole metres. The source reports feet, so the converted value has decimals. */
export function altitudeText({ on_ground, altitude_m }: TrafficAircraft): string {
  if (on_ground) return '地面';
  return isNumber(altitude_m) ? `${Math.round(altitude_m)} m` : NO_VALUE;
}

export function flightCardTexts(aircraft: TrafficAircraft, traffic: TrafficView): FlightCardTexts {
  const pose: Partial<AircraftPose> = aircraft.renderState ?? {};
  const { lost: haveReportsEnded, age } = traffic.visibilityOf(aircraft);
  const source: CardSource = {
    traffic,
    aircraft,
    pose,
    gate: gateDisplay({ ...aircraft.matchedService, schedule_gate: aircraft.schedule_gate ?? '' }),
    height: Math.round((pose.position?.[1] ?? POSE_GROUND_Y) - POSE_GROUND_Y),
    standNumbersDifferFromGates: AIRPORT_FACTS[traffic.data.meta.icao].traffic.standNumbersDifferFromGates === true,
    isManeuverSimulated: Boolean(pose.inferredArrival || pose.runwayControlled),
    isTaxiingSimulated: traffic.isTaxiingSimulated(aircraft),
    haveReportsEnded,
    age,
  };
  const { phase, tag } = traffic.statusOf(aircraft);
  const texts = {
    ...identityTexts(source),
    ...gateTexts(source),
    ...movementTexts(source),
    phase,
    'location-kind': tag,
  };
  for (const [applies, textsFor] of OVERRIDES) {
    if (applies(source)) Object.assign(texts, textsFor(source, texts));
  }
  return texts;
}

// ── Texts from reports or from the simulation ──

function identityTexts({ aircraft, traffic }: CardSource) {
  const { airline, callsign, registration, source_model, model, squawk, modelType } = aircraft;
  const drawn = describeAircraftModel(aircraft, modelType);
  return {
    code: flightLabel(aircraft),
    airline: airline || UNKNOWN_AIRLINE,
    identity: identityNote(aircraft, traffic),
    appearance: `模型：${drawn.model}。塗裝：${drawn.livery}。`,
    callsign: callsign || NO_VALUE,
    registration: registration || NO_VALUE,
    'source-model': `${source_model || model || NO_VALUE} · ${drawn.source}`,
    squawk: squawk || NO_VALUE,
  };
}

function identityNote({ flight_code, callsign }: TrafficAircraft, { capabilities, getSchedule }: TrafficView): string {
  if (!capabilities.schedule) return '暫無班表';
  if (isClockOnlySchedule(getSchedule())) return '日期未提供';
  if (flight_code) return '';
  return callsign ? '航班未配對' : '暫無航班識別';
}

function gateTexts(source: CardSource) {
  const { gate, aircraft, standNumbersDifferFromGates } = source;
  const { matchedService, schedule_gate } = aircraft;
  const simulatedStandNote = describeSimulatedStand(source);
  if (standNumbersDifferFromGates) {
    return {
      'gate-label': gate.label,
      gate: gate.display,
      'gate-note': [gate.note, simulatedStandNote].filter(Boolean).join(' '),
    };
  }
  const isLounge = matchedService?.boarding_location_type === 'lounge';
  return {
    'gate-label': isLounge ? '候機室' : '登機門',
    gate: matchedService?.lounge || schedule_gate || NO_VALUE,
    'gate-note': simulatedStandNote || (schedule_gate ? '' : '登機門請以現場看板為準。'),
  };
}

/** Names the stand to which a simulation moves the aircraft, if that was only estimated. */
function describeSimulatedStand({ aircraft: { arrivalPlan }, isManeuverSimulated }: CardSource): string {
  if (!isManeuverSimulated || !arrivalPlan?.standEstimated) return '';
  return `模型停靠點 ${arrivalPlan.standRef}（推定，實際機位未確認）`;
}

function movementTexts(source: CardSource) {
  const { aircraft, pose, height } = source;
  const { altitude_reference, speed_kmh, track, observed_at, arrivalPlan } = aircraft;
  const shared = {
    'speed-label': speedReferenceLabel(aircraft),
    track: isNumber(track) ? `${Math.round(track)}°（最後觀測）` : NO_VALUE,
    observed: clockText(observed_at),
    'render-time': isNumber(pose.time) ? clockText(pose.time) : '建立軌跡中',
    'render-state': explainPositionSource(source),
  };
  if (source.isManeuverSimulated) {
    return {
      ...shared,
      'altitude-label': '視覺高度 AGL（推定）',
      altitude: pose.ground ? '地面（推定）' : `${height} m AGL（推定）`,
      speed: `${drawnSpeedKmh(source)} km/h（推定）`,
      runway: pose.runway || arrivalPlan?.runway || '已離開跑道（推定）',
    };
  }
  return {
    ...shared,
    'altitude-label': altitude_reference || '氣壓高度 AMSL',
    altitude: altitudeText(aircraft),
    speed: isNumber(speed_kmh) ? `${speed_kmh} km/h` : NO_VALUE,
    runway: runwayDirectionText(aircraft, source.traffic.data),
  };
}

const drawnSpeedKmh = ({ pose }: CardSource) => Math.round(pose.speed ?? 0);

function explainPositionSource(source: CardSource): string {
  const { aircraft, pose, traffic } = source;
  if (source.isManeuverSimulated) {
    return aircraft.arrivalPlan?.standEstimated
      ? '依最後地面觀測、相容停機位與滑行道路網推算；實際機位未確認，非即時位置或航管指示。收到新觀測後接回。'
      : '地面缺訊，以到站門位、滑行道路網與模型避讓推算；非航管指示或即時位置。收到新 ADS-B 觀測後接回。';
  }
  if (traffic.capabilities.observedOnly) {
    return pose.waiting
      ? '等待新觀測，畫面保留最後收到的座標；不推估缺訊移動。'
      : '只在已接收座標之間銜接；不推演起降或地面移動。';
  }
  const arrivalNote = aircraft.arrivalNote ? `${aircraft.arrivalNote}。` : '';
  const markerNote = aircraft.modelOccluded ? '。位置與場景模型重疊，改用定位標記。' : '';
  return `${arrivalNote}${describeMotion(pose)}${markerNote}`;
}

function describeMotion({ waiting, predicted }: Partial<AircraftPose>): string {
  if (waiting) return '新觀測尚未到達，推估已停止';
  return predicted ? '短暫缺訊，依最後速度推估銜接（最長 16 秒）' : '依帶時間的觀測軌跡連續銜接';
}

const RUNWAY_AREA = { besideM: 12, beyondM: 300, ceilingM: 104, minKmh: 40 };

/** Returns the runway direction that the aircraft's track suggests, if it is on a runway or close to one. */
function runwayDirectionText(aircraft: TrafficAircraft, data: TrafficView['data']): string {
  const { track, speed_kmh, altitude_m, position } = aircraft;
  const isFast = (speed_kmh ?? 0) > RUNWAY_AREA.minKmh;
  const isLow = isNumber(altitude_m) && altitude_m < RUNWAY_AREA.ceilingM;
  if (!isNumber(track) || !isFast || !isLow) return NO_VALUE;
  const yaw = yawOfHeading(track, data.meta.bearing);
  const usedRunway = runwaysOf(data).find((runway) => {
    const projection = runwayProjection(runway, position, yaw);
    if (!projection) return false;
    const { cross, along, length } = projection;
    const isWithinWidth = Math.abs(cross) < (runway.width ?? 0) / 2 + RUNWAY_AREA.besideM;
    const isWithinLength = along > -RUNWAY_AREA.beyondM && along < length + RUNWAY_AREA.beyondM;
    return isWithinWidth && isWithinLength;
  });
  return usedRunway?.name ? `${runwayEndInUse(usedRunway.name, track)} 方向（航跡推估）` : NO_VALUE;
}

// ── Texts that replace others in special situations ──

type NewTexts = Partial<FlightCardTexts>;
type Override = [
  applies: (source: CardSource) => unknown,
  textsFor: (source: CardSource, previousTexts: FlightCardTexts) => NewTexts,
];

/** Replaces the sentences that explain how the aircraft is drawn. */
const replaceState = (sentence: string) => (): NewTexts => ({ 'render-state': sentence });
const appendToState =
  (sentence: string) =>
  (_source: CardSource, previousTexts: FlightCardTexts): NewTexts => ({
    'render-state': `${previousTexts['render-state'].replace(/。$/, '')}。${sentence}`,
  });

/**
 * Applied in this order, so later texts replace earlier ones. Those for aircraft whose position is least certain come
 * last.
 */
const OVERRIDES: readonly Override[] = [
  [({ isTaxiingSimulated }) => isTaxiingSimulated, simulatedTaxiingTexts],
  [
    ({ pose }) => pose.observationRecovery,
    replaceState('已收到新觀測，畫面位置與朝向正在平滑校正，原始觀測時間保持。'),
  ],
  [({ pose }) => pose.recoveryUnaligned, replaceState('新觀測與估算差距過大，改顯示實際觀測位置標記，等待後續觀測。')],
  [
    ({ aircraft }) => isGoAroundActive(aircraft),
    replaceState('進場後出現爬升觀測，已停止降落與滑行推估，依觀測航跡銜接，缺訊不推定落地；疑似重飛尚非航管確認。'),
  ],
  [
    ({ pose }) => pose.groundGuided && pose.groundGuidanceWaiting,
    appendToState('引導線暫無法銜接，保留原位置等待定位'),
  ],
  [({ pose }) => pose.groundGuided && !pose.groundGuidanceWaiting, appendToState('地面位置沿模型引導線作視覺校正')],
  [
    ({ pose, haveReportsEnded }) => pose.attitudeEstimated && !haveReportsEnded,
    appendToState('仰角依機型與起降階段作視覺估算，非實測姿態；落地氣流、輪胎煙與反推為視覺模擬。'),
  ],
  [
    ({ pose }) => pose.modelLanding,
    ({ pose }) => ({
      runway: `${pose.runway ?? NO_VALUE}（模型路徑）`,
      'render-state':
        '依最後進場觀測與跑滑道路網，連續模擬接地、輪胎煙霧、降頭、反推減速及滑行；非即時位置、實際落地確認或航管指示。未確認實際登機門；到達滑行終點後等候相近地面觀測接回。收到重飛資料即中止。',
    }),
  ],
  [
    ({ pose }) => pose.runwayControlled,
    ({ pose }) => ({
      'render-state': `畫面：${clockText(pose.time)} · ${pose.phase ?? ''}；最後有效依據：${clockText(pose.modelObservedAt)}。模型位置與觸地為推估；觀測欄保留接收時間，非實際起降或航管指令。`,
    }),
  ],
  [({ pose }) => pose.runwayTransition && !pose.runwayControlled && !pose.modelLanding, takeoffOrTouchdownTexts],
  [
    ({ pose }) => pose.approachHeightCorrected,
    appendToState('進場模型高度依跑道門檻作視覺校正；原始氣壓高度保持，非實測離地高度。'),
  ],
  [({ haveReportsEnded }) => haveReportsEnded, signalLostTexts],
];

function simulatedTaxiingTexts(source: CardSource): NewTexts {
  const { gate, aircraft, standNumbersDifferFromGates } = source;
  const stand = aircraft.groundContinuation?.standRef;
  const standNote = stand ? `模型停靠點 ${stand}` : '';
  // At airports where a gate identifies its stand, the simulation may move the aircraft to a stand of another gate.
  const mayGateContradictStand = !standNumbersDifferFromGates;
  return {
    'altitude-label': '視覺高度 AGL（估算）',
    altitude: '地面（估算）',
    speed: `${drawnSpeedKmh(source)} km/h（估算）`,
    runway: NO_VALUE,
    gate: mayGateContradictStand ? NO_VALUE : gate.display,
    'gate-note': mayGateContradictStand ? standNote : gate.note,
    'render-state':
      '依最後實際觀測與模型路網接續；非即時位置或航管指示。原始觀測時間保持，收到新觀測後接回同一架航機。',
  };
}

/** Returns the texts for an aircraft that takes off or touches down between two of its reports. */
function takeoffOrTouchdownTexts({ pose, height }: CardSource): NewTexts {
  return {
    'altitude-label': '視覺高度 AGL（估算）',
    altitude: pose.ground ? '地面（估算）' : `${height} m（估算）`,
    runway: `${pose.runway ?? NO_VALUE}（模型銜接）`,
    'render-state':
      '依同來源、相鄰地面與空中觀測銜接滑跑、抬頭及觸地；非實測離地高度或實際起降點。原始座標、高度與觀測時間保持。',
  };
}

function signalLostTexts({ aircraft, age }: CardSource): NewTexts {
  const { speed_kmh, observed_at } = aircraft;
  const altitude = altitudeText(aircraft);
  return {
    speed: isNumber(speed_kmh) ? `${speed_kmh} km/h（最後觀測）` : NO_VALUE,
    altitude: altitude === NO_VALUE ? NO_VALUE : `${altitude}（最後觀測）`,
    runway: '未確認（訊號中斷）',
    'render-time': clockText(observed_at),
    'render-state': `距最後位置觀測 ${Math.floor(age)} 秒；推估結束後保留最後顯示位置（可能含先前推估），灰色標籤與機體在 100 秒內淡出；不是新的觀測或確認停靠。收到有效新位置才恢復。`,
  };
}
