// What becomes of a hub chat's events: they are recorded, summed up for the status dots, and delivered.
import { createRuns } from './runs.ts';

export { createHub, type Hub } from './hub.ts';
export { createJournal } from './journal.ts';

export const runs = createRuns();
