// Conversations that run in an outside shell, under the same guard, cards and run log as the others.
import { describeContext } from '@lumivane/ai/plan';
import { tx } from '@lumivane/core/i18n';
import { corvashIfLoaded, corvashLendTools, loadCorvash } from '../../corvash/index.ts';
import { configs, countReviewsBy, isVibe, permGuard, winOf } from '../../guard/index.ts';
import { kvrLedger } from '../../hub-ledger/index.ts';
import { resolvedVaultRoot } from '../../library/index.ts';
import { watchProject } from '../../project-files/index.ts';
import { heard } from '../interjections/index.ts';
import { hubMusicTools, musicIntro } from '../music/index.ts';
import { type ConversationEngine, type Prompt, type Turn, turnOf } from '../turns/index.ts';
import { ownSession } from './own-session.ts';

corvashLendTools(hubMusicTools);

countReviewsBy((sid, usage) => {
  const hub = corvashIfLoaded();
  if (hub?.isRunning(sid)) hub.corvashPaid(sid, usage);
  else turnOf(sid)?.emit({ type: 'usage', usage });
});

async function prompt(turn: Turn, { text, images, options }: Prompt): Promise<void> {
  const { sid, window } = turn;
  const { root = '', harness } = configs.get(sid) ?? {};
  if (!isVibe(sid) || !harness) throw new Error(tx('Corvash 的对话缺少外壳设置'));
  const hub = await loadCorvash();
  await hub.woundDown(sid);
  if (turn.signal.aborted) return;

  // Phones may go on with what the user has begun here. A timer in a chat file may be anybody's.
  if (!options.auto && root)
    kvrLedger().note(resolvedVaultRoot(), sid.slice(sid.indexOf('::') + 2), root, harness.shell);
  const wish = options.auto ? options.wish : text;
  winOf.set(sid, window);
  using watching = new DisposableStack();
  if (root) watching.defer(watchProject(window, sid, root, (paths) => hub.corvashFilesChanged(sid, paths)));
  turn.leaveDoneToEngine();
  const intro = musicIntro(sid, harness.shell, text);
  await hub.corvashPrompt({
    ...{ win: window, sid, root, text: intro.text + text, images },
    harness: await ownSession(hub, turn, root, harness),
    onDelivered: intro.commit,
    // The review's model is shown these words, so never those of a message that was held back.
    onPassed(id) {
      if (id) heard(sid, id);
      else if (wish !== undefined) permGuard.user(sid, wish, options.typed);
    },
    strictResume: Boolean(options.requireSession),
    requireKvrChoice: options.requireKvrChoice === true,
  });
}

/** The history lives in the shell. The hub forgets a chat by `corvashReset`, which can't wait for this to load. */
export const hubEngine: ConversationEngine = {
  prompt,
  steer: async (sid, { id, text, images, mode }) => (await loadCorvash()).corvashSteer(sid, id, text, images, mode),
  unqueue: (sid, id) => corvashIfLoaded()?.corvashUnqueue(sid, id) ?? false,
  context: async () => describeContext({ messages: [], tools: [], live: false }),
  history: () => undefined,
  seed() {},
  forget() {},
};
