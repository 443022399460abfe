import { requestChannels } from '@lumivane/core/capabilities';
import { wrapHandlers } from '@lumivane/runtime';
import { unanswered } from './unanswered.ts';

/** At first those whose handlers come with the first bot. */
const answered = new Set<string>(['bot:app-tool:done', 'bot:app-tool:ready']);

// Loading this folder begins the count, so it loads before anything registers.
wrapHandlers((channel, handler) => {
  answered.add(channel);
  return handler;
});

/** Says during development which requests of the pages have no handler. */
export function reportUnanswered(): void {
  if (process.env.KQ_PAGES) for (const line of unanswered(requestChannels(), answered)) console.warn(line);
}
