import type { ConversationEngine } from '../turns/index.ts';
import { contextOf } from './context.ts';
import { prompt, steer, unqueue } from './prompt.ts';
import { forgetSession, historyOf, openReplyOf, restoreSavedTranscript } from './sessions.ts';

export { replaceHistory, restoreSavedTranscript } from './sessions.ts';

/** Revazez and Reruvovid: the application's own loop. */
export const builtInEngine: ConversationEngine = {
  prompt,
  steer,
  unqueue,
  context: contextOf,
  history: historyOf,
  openReply: openReplyOf,
  seed: restoreSavedTranscript,
  forget: forgetSession,
};
