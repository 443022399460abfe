// Counts what gets an agent nowhere: first it is warned, then its tools stop until the user speaks.
import { mt } from '@lumivane/core/i18n';
import { hashText } from '../messages/index.ts';
import type { PhoneSnap, PhoneStep, PhoneStepResult } from './native.ts';
import { foldForCompare, hasFlag, nameOf } from './screen/index.ts';

/**
 * One such object belongs to each lane and is changed in place by noteScreen, noteRead, noteActed
 * and staleTextNote. guardNotes compares two states, so `before` has to be a separate copy: with
 * the same object passed twice, no level would ever count as reached.
 */
export interface GuardState {
  /** Steps in a row without effect, and those among them on a screen whose controls say nothing. */
  none: number;
  blind: number;
  /**
   * Errors in a row. Neither a step that noteActed records nor a change of app in noteScreen
   * resets this count.
   */
  fails: number;
  /** Readings in a row that found the same screen, with nothing done in between. */
  reads: number;
  /**
   * What noteRead compares the next reading with. An action or another app empties it, so that
   * looking again after either is not held against the lane.
   */
  readFp: string;
  app: string;
  /** Hashes of lines that were read before, and readings in a row that brought hardly any new one. */
  seen: Set<string>;
  /**
   * Kept apart from `app`, because staleTextNote sets it from its own argument and noteScreen from
   * the snapshot.
   */
  seenApp: string;
  stale: number;
  /** Why the lane's tools are stopped. */
  stopped?: string;
}

export const newGuardState = (): GuardState => ({
  none: 0,
  blind: 0,
  fails: 0,
  reads: 0,
  readFp: '',
  app: '',
  seen: new Set(),
  seenApp: '',
  stale: 0,
});

/**
 * Counts at which guardNotes warns or stops. `blind` has no stop of its own: noteActed raises
 * `none` with each blind step, so the stop at 9 covers those too.
 */
const LEVELS = {
  none: { warn: [3, 6], stop: 9 },
  blind: { warn: [3, 6], stop: Number.POSITIVE_INFINITY },
  fails: { warn: [3, 5], stop: 7 },
  reads: { warn: [3, 6], stop: 9 },
};
type Counter = keyof typeof LEVELS;
/**
 * Checked before a reading's lines are added, so the set may pass this by one reading. After it is
 * cleared, old lines count as new once more.
 */
const MOST_SEEN = 5000;
const STALE_EVERY = 4;

/** What the screen says, wherever it stands. */
const screenFingerprint = ({ app, elements }: PhoneSnap): string =>
  [
    app,
    ...elements
      .map((element) => {
        // The marks are part of the line, so an element that keeps its name but flips one of these
        // flags makes another fingerprint.
        const states = [hasFlag(element, 'K') && '☑', hasFlag(element, 'k') && '☐', hasFlag(element, 'x') && '•'];
        return nameOf(element) + states.filter(Boolean).join('');
      })
      .sort(),
  ].join('\n');

/** Who gets a model on that can't go on by itself. */
export const toUser = (bot: boolean, zh: string, en: string): string =>
  bot
    ? mt('在结果里写清卡在哪，请主人处理', 'say in your result where you are stuck and ask your owner to handle it')
    : mt(`用 phone_hand_over 请用户${zh}`, `use phone_hand_over to have the user ${en}`);

const countdown = (counter: Counter, count: number, zh: string, en: string) => {
  // With `none` at 3 this gives 9 - 3 = 6 steps left. `blind` must not be passed here, as its stop
  // is infinite.
  const rest = LEVELS[counter].stop - count;
  return mt(`再有 ${rest} ${zh}就会停下`, `${rest} more ${en} and the phone tools stop`);
};

export function noEffectNote(n: number, bot = false): string {
  const rest = countdown('none', n, '步没反应', 'steps with no effect');
  return mt(
    `提醒：已经连着 ${n} 步没反应（界面没变）。别原样再试：换一个元素或办法；拿不准现在的界面就先 phone_observe，或者${bot ? '用 phone_screenshot 看图' : '用 phone_look'}核对；要发消息用 phone_share；实在卡住就停下告诉用户卡在哪，或者${toUser(bot, '处理', '')}（${rest}）。`,
    `Note: ${n} steps in a row had no effect (the UI did not change). Do not repeat them unchanged: try another element or approach; if unsure what the screen shows, phone_observe first or check with ${bot ? 'a phone_screenshot' : 'phone_look'}; to send a message use phone_share; if you are stuck, stop and tell the user where, or ${toUser(bot, '', 'handle it')} (${rest}).`,
  );
}

/**
 * Takes both counts: `n` is what the text reports, `none` drives the countdown. With 3 blind steps
 * among 4 without effect, it speaks of 3 taps and of 5 steps left.
 */
export function blindNote(n: number, none: number, bot = false): string {
  const rest = countdown('none', none, '步没反应', 'steps with no effect');
  return mt(
    `提醒：读不清的界面上已经连着 ${n} 次点、填字都没反应。看不出变化不等于没点上：要打字就直接 type 带 at（会自己点、粘贴、核对），别先点；要找东西用 ${bot ? 'phone_screenshot 看图' : 'phone_look'}；要发消息用 phone_share。还是不行就停下告诉用户卡在哪，或者${toUser(bot, '点一下', '')}（${rest}）。`,
    `Note: ${n} taps / typing in a row had no effect on a screen whose controls cannot be read. No visible change does not mean the tap missed: to type, use type with at directly (it taps, pastes and checks by itself) instead of tapping first; ${bot ? 'to find something, look at a phone_screenshot' : 'to find something use phone_look'}; to send a message use phone_share. If it still does not work, stop and tell the user where you are stuck, or ${toUser(bot, '', 'tap it')} (${rest}).`,
  );
}

export function errorNote(n: number, bot = false): string {
  const rest = countdown('fails', n, '次出错', 'errors');
  return mt(
    `提醒：已经连着 ${n} 次出错。别原样重试：先 phone_observe 看清现在的界面，再换一个办法；要发消息用 phone_share；实在不行就停下告诉用户卡在哪，或者${toUser(bot, '处理', '')}（${rest}）。`,
    `Note: ${n} errors in a row. Do not retry unchanged: phone_observe to see the screen as it is now, then try another approach; to send a message use phone_share; if nothing works, stop and tell the user where you are stuck, or ${toUser(bot, '', 'handle it')} (${rest}).`,
  );
}

export function readNote(n: number): string {
  const rest = countdown('reads', n, '次', 'reads');
  return mt(
    `提醒：已经连着 ${n} 次读屏，界面一直没变，也没有动手。要做什么就直接 phone_act；在等加载就在动作那一步带 expect 等它出现；做不了就停下告诉用户卡在哪（${rest}）。`,
    `Note: the screen has been read ${n} times in a row without changing and without any action. If you mean to do something, use phone_act; to wait for loading, give the action step an expect; if you cannot go on, stop and tell the user where you are stuck (${rest}).`,
  );
}

/** What every tool of a stopped lane answers. */
export const stopText = (reasons: string, bot = false): string =>
  mt(
    `手机操作先停下了：${reasons}。别再调用手机工具：${bot ? '在结果里写清卡在哪，请主人处理' : '告诉用户做到哪、卡在哪，等用户说了怎么办再继续，或者用 phone_hand_over 请用户处理'}。`,
    `Phone control has been stopped: ${reasons}. Do not call the phone tools again: ${bot ? 'say in your result where you are stuck and ask your owner to handle it' : 'tell the user how far you got and where you are stuck, and go on once they have said how; or use phone_hand_over to have the user handle it'}.`,
  );

/** What the model is told after a call. May stop the lane. */
export function guardNotes(before: GuardState, after: GuardState, bot = false): string[] {
  // True only for the call that crosses the level, so each warning comes once per run of failures.
  // A call with several steps may jump: from 2 to 4 still reaches 3, while from 3 to 4 reaches
  // nothing. After a reset to 0 the same levels can be reached again.
  const reaches = (counter: Counter, level: number) => before[counter] < level && after[counter] >= level;
  const stops = (counter: Counter) => reaches(counter, LEVELS[counter].stop);
  const warns = (counter: Counter) => LEVELS[counter].warn.some((level) => reaches(counter, level));
  const { none, fails, reads, blind } = after;
  // One call can cross several stops, for instance on errors and on steps without effect, so the
  // reasons are gathered and joined.
  const reasons = [
    stops('none') && mt(`连着 ${none} 步没反应`, `${none} steps in a row had no effect`),
    stops('fails') && mt(`连着 ${fails} 次出错`, `${fails} errors in a row`),
    stops('reads') &&
      mt(
        `连着 ${reads} 次读屏界面都没变、也没有动手`,
        `the screen was read ${reads} times in a row without change or action`,
      ),
  ].filter(Boolean);
  // A stop replaces all warnings of the same call. The reason is kept on `after`, where learnRoute
  // later takes it as a sign that the turn failed.
  if (reasons.length > 0) {
    after.stopped = reasons.join(mt('；', '; '));
    return [stopText(after.stopped, bot)];
  }
  // Three blind taps bring both `blind` and `none` to 3 in the same call. Only the blind note is
  // given then, since its advice is the more specific and it carries the countdown of `none`
  // anyway.
  const idle = warns('blind') ? blindNote(blind, none, bot) : warns('none') && noEffectNote(none, bot);
  return [idle, warns('fails') && errorNote(fails, bot), warns('reads') && readNote(reads)].filter(
    (note) => typeof note === 'string',
  );
}

/** Another app starts the counts of fruitless steps anew; opening the same one again does not. */
export function noteScreen(state: GuardState, snap: PhoneSnap): void {
  const app = snap.app ?? '';
  // Errors, seen lines and a stop outlast the change of app. If this ran after noteRead for the
  // same snapshot, it would wipe the fingerprint just stored, and the next identical reading would
  // pass as new.
  if (app !== state.app) Object.assign(state, { none: 0, blind: 0, reads: 0, readFp: '' });
  state.app = app;
}

/** Whether the reading found another screen than the last one. */
export function noteRead(state: GuardState, snap: PhoneSnap): boolean {
  const fingerprint = screenFingerprint(snap);
  const isNew = fingerprint !== state.readFp;
  // Counts repeats, not readings: four identical readings in a row give 0, 1, 2, 3, so the first
  // warning comes with the fourth.
  state.reads = isNew ? 0 : state.reads + 1;
  state.readFp = fingerprint;
  return isNew;
}

/** Something has come of it, if only another app. */
const hasChanged = ({ effect, changed, switched, wait }: PhoneStepResult) =>
  (effect !== undefined && effect !== 'none') || changed === true || switched === true || (wait?.met && !wait.pre);

export function noteActed(state: GuardState, step: PhoneStep, result: PhoneStepResult, isBlind: boolean): void {
  // Even a failed step or a mere wait ends the run of idle readings, which is why this stands
  // before the early return.
  state.reads = 0;
  state.readFp = '';
  // A wait is not expected to change anything, and a failed step is an error rather than a step
  // without effect. Both leave `none` and `blind` as they were.
  if (step.action === 'wait' || !result.ok) return;
  const knowsTyped = result.typed === true || result.typedCheck === 'match';
  // Text known to have been typed counts as progress even where the phone reports no visible
  // effect.
  if (hasChanged(result) || knowsTyped) {
    state.none = 0;
    state.blind = 0;
  } else if (result.effect === 'none' || result.changed === false) {
    // Only an outright "none" or false counts. A result that reports neither `effect` nor
    // `changed` leaves both counts alone.
    state.none++;
    if (isBlind && ['tap', 'long_press', 'type'].includes(step.action)) state.blind++;
  }
}

/** Tells a model that reads on and on that nothing new comes. */
export function staleTextNote(state: GuardState, app: string, lines: readonly string[]): string {
  // Folding comes before the Set, so lines that differ only in what folding removes count once.
  // Lines under two characters would say too little about whether a screen is new.
  const distinct = [...new Set(lines.map(foldForCompare))].filter(({ length }) => length >= 2);
  if (distinct.length === 0) return '';
  // Has to come before `size` is taken, or `fresh` could turn out negative.
  if (state.seen.size > MOST_SEEN) state.seen.clear();
  const size = state.seen.size;
  // The app is part of the hash, so the same line in another app is new. The Set ignores what it
  // holds, so its growth is the number of new lines.
  for (const line of distinct) state.seen.add(hashText(`${app}\n${line}`));
  const fresh = state.seen.size - size;
  // The first reading after a change of app only fills the set. Its lines are remembered, so
  // reading them again in that app can count as stale.
  if (app !== state.seenApp) {
    state.seenApp = app;
    state.stale = 0;
    return '';
  }
  // Three new lines or a quarter of the distinct ones make a reading fresh. Of 8 lines, 2 are
  // enough and 1 is not; of 20 lines, 3 are enough although a quarter would be 5.
  state.stale = fresh >= 3 || fresh >= distinct.length / 4 ? 0 : state.stale + 1;
  // Speaks at 4, 8, 12 and so on, not at each stale reading.
  if (state.stale === 0 || state.stale % STALE_EVERY > 0) return '';
  return mt(
    `提醒：连着 ${state.stale} 次读到的几乎都是看过的内容。够回答了就回答；还缺什么就换个地方找（搜索、别的页面），别在这几屏之间来回。`,
    `Note: the last ${state.stale} reads brought hardly anything that you had not seen. If it is enough, answer; if something is missing, look elsewhere (search, another page) instead of going back and forth between these screens.`,
  );
}
