// What only messages need, such as markdown and the tools' cards. A phone fetches it after its composer.
import { lazy, PaneWaiting } from '../../../kit/controls/index.ts';

export const messageParts = () => import('./messages.ts');

const Waiting = () => (
  <div className="vibe-pane">
    <PaneWaiting />
  </div>
);
/** Keeps the composer in its place. */
const ThreadWaiting = () => (
  <div className="chat-thread">
    <PaneWaiting />
  </div>
);

export const ChatThread = lazy(async () => ({ default: (await messageParts()).ChatThread }), ThreadWaiting);
export const ChatEndPane = lazy(async () => ({ default: (await messageParts()).ChatEndPane }), Waiting);
export const PhoneCopy = lazy(async () => {
  // The conversation then takes its place without a blank between.
  await ChatThread.load();
  return { default: (await messageParts()).PhoneCopy };
}, Waiting);

export async function loadMessages(): Promise<void> {
  await Promise.all([PhoneCopy, ChatEndPane].map(({ load }) => load()));
}
