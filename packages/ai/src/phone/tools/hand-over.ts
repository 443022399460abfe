/*
 * Asks the user to do a step by hand, and words for the model what came of it. The first card
 * offers to take over, to say that it is done already, or to skip. Only taking over leads to
 * `lend`, which moves the app to the user's screen, waits on a second card and fetches the app
 * back. Either way a reading is then taken, noted by the guard and shown.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { onOneLine } from '../../desktop/index.ts';
import { parameters, text } from '../../tool-schema/index.ts';
import type { PhoneCall, PhoneToolBody, PhoneToolResult } from '../call.ts';
import { newGuardState, noteScreen } from '../guards.ts';
import type { PhoneSnap } from '../native.ts';
import { chooseWithRetry, letChoose } from './asking.ts';
import { noApp, showScreen, textArg } from './result.ts';

/**
 * `done` needs both cards, `mine` is claimed on the first one without the app being lent, and
 * `skip` covers the rest, an unanswered card included.
 */
type Outcome = 'done' | 'mine' | 'skip';

const tool = 'phone_hand_over';
const LONGEST_TASK = 200;

/** The app goes to the screen that the user looks at, and comes back whatever happens there. */
async function lend(call: PhoneCall, what: string): Promise<{ outcome: Outcome; reading: PhoneSnap; seconds: number }> {
  const { task } = await call.phone.handOver({});
  const since = Date.now();
  const detail = call.remote
    ? tx('这个 App 已经挪到手机正在用的屏幕上。在手机上处理好以后，在这里点「处理好了」，AI 接着做。')
    : tx('这个 App 已经挪到你正在用的屏幕上。处理好以后回到 lumivane 点「处理好了」，AI 接着做。');
  const done = tx('处理好了');
  const card = { tool, title: tx('请你在手机上：{what}', { what }), detail, options: [done, tx('不做了')] } as const;
  // A failure or an abort while waiting becomes null instead of throwing, so that `takeBack` below
  // still runs. `handOver` raises the abort once the app is back.
  const answer = await letChoose(call, { ...card, options: [...card.options] }).catch(() => null);
  const seconds = Math.round((Date.now() - since) / 1000);
  const reading = await call.phone.takeBack({ task });
  return { outcome: answer === done ? 'done' : 'skip', reading, seconds };
}

function outcomeText(
  outcome: Outcome,
  seconds: number,
  { inputCount, stoppedAt, pageChanges = [] }: PhoneSnap,
): string {
  if (outcome === 'skip')
    return mt(
      '用户没有处理这一步：别再交一次，换个办法，或者停下说明卡在哪。',
      'The user did not handle this step: do not hand it over again, but find another way, or stop and say where you are stuck.',
    );
  if (outcome === 'mine')
    return mt(
      '用户说自己做完了。先看现在的界面，再接着做。',
      'The user says it is done. Look at the screen as it is now, then go on.',
    );
  // A count of 0 inputs is reported, as it tells the model that nothing was touched; an empty list
  // of page changes is left out.
  const facts = [
    mt(`用了 ${seconds} 秒`, `took ${seconds} s`),
    typeof inputCount === 'number' && mt(`点了、填了 ${inputCount} 次`, `${inputCount} taps and inputs`),
    pageChanges.length > 0 && mt(`换了 ${pageChanges.length} 次页面`, `${pageChanges.length} page changes`),
    stoppedAt && mt(`停在「${onOneLine(stoppedAt)}」`, `stopped at "${onOneLine(stoppedAt)}"`),
  ].filter(Boolean);
  return mt(
    `用户处理好了（${facts.join('，')}）。以现在的界面为准，接着做。`,
    `The user has handled it (${facts.join('; ')}). Go by the screen as it is now, and carry on.`,
  );
}

async function handOver(call: PhoneCall): Promise<PhoneToolResult> {
  const { lane, phone, signal } = call;
  // Put on one line and cut, as it becomes part of the card titles. A missing or blank task gets a
  // general wording.
  const what = onOneLine(textArg(call.args.task)).slice(0, LONGEST_TASK) || tx('处理这一步');
  await call.ready();
  // Only the app in front matters here, so the tree of controls isn't asked for.
  const { app } = await phone.observe({ tree: false });
  if (!app) throw noApp();
  // Recorded before the first card, so it stands even if the user skips.
  lane.records.push({ kind: 'cross', tool });

  const [willDo, hasDone, skip] = [tx('我来处理'), tx('我自己做完了'), tx('跳过⟨动作⟩')];
  const card = { tool, title: tx('需要你：{what}', { what }), detail: '', options: [willDo, hasDone, skip] } as const;
  const answer = await chooseWithRetry(call, { ...card, options: [...card.options] });
  signal?.throwIfAborted();
  const lent = answer === willDo ? await lend(call, what) : undefined;
  signal?.throwIfAborted();
  const outcome = lent?.outcome ?? (answer === hasDone ? 'mine' : 'skip');
  // Without lending there is no reading from `takeBack`, so a fresh one is made; the user may have
  // taken a while to answer.
  const reading = lent?.reading ?? (await phone.observe({}));

  const snap = await call.take(reading);
  // What the guard had gathered no longer holds once the user may have acted. That includes an app
  // that was lent and then given up on, but not a skip on the first card, which keeps the old
  // state.
  if (lent || outcome === 'mine') lane.guard = newGuardState();
  noteScreen(lane.guard, snap);
  // Read after the possible reset, so a stop from before is still reported when the user skipped
  // on the first card.
  const { stopped } = lane.guard;
  const after = stopped
    ? mt(
        `操作还停着（${stopped}）：停下告诉用户卡在哪，等用户说话。`,
        `Acting is still stopped (${stopped}): tell the user where you are stuck, and wait for their word.`,
      )
    : '';
  return showScreen(call, snap, { head: outcomeText(outcome, lent?.seconds ?? 0, reading), after });
}

export const handOverTool = (): PhoneToolBody => ({
  name: tool,
  description: mt(
    '把后台屏上的 App 挪到用户正在用的屏幕上，请用户亲手处理登录、验证码、付款这类，处理好了再拿回来接着做。',
    'Move the app from the background screen to the one that the user is using, to have the user sign in, enter a code, pay and the like by hand; then it comes back and you carry on.',
  ),
  parameters: parameters({}, { task: text(mt('请用户做什么，一句话', 'What the user is to do, in a sentence')) }),
  run: handOver,
});
