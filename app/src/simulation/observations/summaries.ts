// Describes observed aircraft for the operations bar, the camera tour and the search.

import { routeText } from '../../flights/official-display';
import type { FollowCandidate, FollowState } from '../../scene/contracts/follow-candidate';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { OperationsEntry, OperationsSnapshot } from '../../traffic/panels/operations-bar';
import { TAXIES_ABOVE_KMH } from '../overlay-aircraft';
import type { ObservationEntry, ObservationSource } from './entry';
import { clockText, displayName } from './rows';
import type { ObservationState } from './tracked-aircraft';

function describeForOperationsBar(
  { row }: ObservationEntry,
  { phase = '', estimated }: ObservationState,
): OperationsEntry {
  const code = displayName(row);
  const positionNote = estimated ? '最後位置銜接' : `觀測 ${clockText(row.observed_at)}`;
  return {
    key: `observed:${row.id}`,
    code,
    row: { ...row.board_match, ...row, code, airline_code: row.operator_iata },
    state: phase,
    location: positionNote,
    route: row.board_match ? routeText(row.board_match) : 'ADS-B 航機位置',
    model: row.model || 'Unknown',
    active: true,
    observed: true,
    estimated,
  };
}

export function observedOperations(entries: Iterable<ObservationEntry>): OperationsSnapshot {
  const snapshot: OperationsSnapshot = {
    departure: [],
    arrival: [],
    ground: [],
    message: '等待機場周圍的低空或地面航機位置',
  };
  for (const entry of entries) {
    const { visible, motion } = entry;
    if (!visible || !motion) continue;
    const listedEntry = describeForOperationsBar(entry, motion);
    if (motion.mode === 'arrival' || motion.mode === 'departure') snapshot[motion.mode].push(listedEntry);
    if (motion.ground) snapshot.ground.push(listedEntry);
  }
  return snapshot;
}

function movementStateOf(motion: ObservationState | null): FollowState {
  if (motion?.mode === 'arrival') return 'arrival';
  if (!motion?.ground) return 'airborne';
  return motion.speed > TAXIES_ABOVE_KMH ? 'taxi' : 'stationary';
}

export const observedCandidates = (observations: ObservationSource): FollowCandidate[] =>
  [...observations.entries].map(([id, { row, motion, position }]) => ({
    kind: 'observation',
    id,
    label: displayName(row) + (motion?.estimated ? ' · 模型推估' : ' · 觀測'),
    available: observations.visiblePositionOf(id) !== null && !motion?.waiting && observations.hasAirframe(id),
    state: movementStateOf(motion),
    ground: motion?.ground,
    speed: motion?.speed,
    phase: motion?.phase,
    runwayPhase: motion?.runwayPhase,
    order: position ? Math.hypot(position.x, position.z) : Infinity,
  }));

export const observedSearchItems = (observations: ObservationSource): SearchItem[] =>
  [...observations.entries.values()].filter(observations.isCurrent).map(({ row }) => {
    const { id, callsign, board_match: match } = row;
    const keywords = [match?.origin_display, match?.destination_display, match?.airline_display].filter(Boolean);
    return { id, type: 'observation', title: displayName(row), code: callsign || id, keywords: keywords.join(' ') };
  });
