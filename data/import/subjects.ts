import type { Subject } from './importer';

/** Each writes the folder of its name below data/records. */
export const subjects: readonly Subject[] = [];
