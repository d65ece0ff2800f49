// Not built yet: the crew that pushes an aircraft back and releases it.

export type GroundDispatchState = {
  phase: 'planning' | 'detach' | 'withdraw' | 'confirm' | 'salute' | 'released';
  label: string;
  time?: number;
  /** The tow bar is still attached. */
  coupled?: boolean;
  allClear?: boolean;
  cleared?: boolean;
  blocked?: boolean;
};
