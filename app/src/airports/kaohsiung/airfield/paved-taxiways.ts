import type { Taxiway } from '../../../scene/contracts/scene-data';

/** The map still shows a bend where there is grass today: it is neither drawn nor lit. */
export const isPaved = ({ current_status }: Taxiway): boolean =>
  current_status !== 'unconfirmed-alternate-bend-not-current-paving';
