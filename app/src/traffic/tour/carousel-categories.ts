/*
 * Assigns a candidate of the tour to exactly one category. Views of the airport are decided first.
 * Then an ordered table of rules looks at the runway phase, the state and the phase text, and only
 * when no rule fits do ground contact, speed and state decide. Nothing is remembered between
 * calls, so an aircraft can change category as its flight goes on.
 */
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';

/**
 * What the carousel can show, in its default order. The carousel is an automatic tour, in which the camera follows one
 * aircraft after the other.
 */
export const CAROUSEL_CATEGORIES = [
  { id: 'critical', label: '接地／抬輪' },
  { id: 'runway', label: '進場／滑跑' },
  { id: 'taxi', label: '滑行／跑道對齊' },
  { id: 'pushback', label: '後推' },
  { id: 'parked', label: '停靠／地面等候' },
  { id: 'airborne', label: '空中／爬升／復飛' },
  { id: 'overview', label: '機場全景' },
  { id: 'overview-top', label: '機場俯視' },
] as const;

export type CarouselCategory = (typeof CAROUSEL_CATEGORIES)[number]['id'];

const STANDING_KMH = 4;

type Rule = { category: CarouselCategory; runwayPhases?: string[]; states?: string[]; words?: RegExp };

/** The first matching rule decides. */
const CATEGORY_RULES: readonly Rule[] = [
  { category: 'critical', runwayPhases: ['rotation', 'touchdown', 'flare'], words: /抬輪|主輪觸地|平飄/ },
  {
    category: 'airborne',
    runwayPhases: ['climb', 'goAround', 'goCandidate'],
    states: ['goaround'],
    words: /離地爬升|離場位置|復飛|重飛/,
  },
  {
    category: 'runway',
    runwayPhases: ['final', 'roll', 'rollout', 'rto', 'rtoCandidate', 'safetyStop'],
    words: /進場|起飛滑跑|落地滑跑|落地減速/,
  },
  {
    category: 'taxi',
    runwayPhases: ['entry', 'align', 'exit', 'taxi'],
    words: /滑行|脫離跑道|跑道對齊|進入跑道/,
  },
  { category: 'pushback', states: ['pushback'], words: /後推/ },
  { category: 'parked', states: ['parked', 'holding', 'stationary'] },
];

export function carouselCategoryOf(candidate: Partial<FollowCandidate>): CarouselCategory {
  const { kind, id, view, runwayPhase = '', phase: phaseText = '', state = '', ground, speed } = candidate;
  if (kind === 'airport-overview') return view === 'top' || id === 'airport-top' ? 'overview-top' : 'overview';
  // The order of the rules matters: an aircraft with state goaround and phase text 進場 fits both
  // the airborne and the runway rule, and gets airborne because that rule comes first. Missing
  // fields default to an empty string, which fits no rule.
  const rule = CATEGORY_RULES.find(
    ({ runwayPhases, states, words }) =>
      runwayPhases?.includes(runwayPhase) || states?.includes(state) || words?.test(phaseText),
  );
  if (rule) return rule.category;
  if (ground) {
    // A missing speed counts as 0, and a speed of exactly 4 still counts as standing.
    const isMoving = (speed ?? 0) > STANDING_KMH;
    if (!isMoving) return 'parked';
    return state === 'departure' || state === 'arrival' ? 'runway' : 'taxi';
  }
  if (state === 'taxi') return 'taxi';
  const isOnApproach = state === 'arrival';
  return isOnApproach ? 'runway' : 'airborne';
}
