import type { Taxiway } from '../../../scene/contracts/scene-data';

/**
 * Whether a taxiway is paved today. The map still contains a bend that is grass now, which gets neither paving nor
 * lights.
 */
export const isPaved = ({ current_status }: Taxiway): boolean =>
  current_status !== 'unconfirmed-alternate-bend-not-current-paving';
