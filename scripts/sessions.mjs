// Records the songs of the browser preview anew from the real engine, all or those that are named.
import { recordSessions } from '../tests/music/sessions/record.ts';

await recordSessions(process.argv.slice(2));
process.exit(0);
