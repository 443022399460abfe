/*
 * Builds the phone tools that list apps, open one, share a text to one and hand over a clock or
 * calendar entry. The ones that act check what they were asked for before `ready`, then pass
 * `denied` and `askPerApp`, and only after that call the phone. A reading that the phone answers
 * with goes through `arriveAt`, so the lane's guard has noted the screen by the time it is shown.
 * `lane.records` gets its entry after the phone's call has succeeded, so a refused or failed one
 * leaves none.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { choice, flag, number, parameters, text, texts } from '../../tool-schema/index.ts';
import type { PhoneCall, PhoneToolBody, PhoneToolResult } from '../call.ts';
import { noteScreen } from '../guards.ts';
import type { PhoneSnap } from '../native.ts';
import { clockDone, clockOf, clockStep } from './clock.ts';
import { refuseBlocked, resultOf, showScreen, textArg } from './result.ts';

/**
 * Compared with the string's `length`, which counts UTF-16 units: an emoji often takes two or
 * more. A text of exactly this length still passes.
 */
const LONGEST_SHARE = 10_000;

/** The acting levels from which a phone shares texts and sets clocks. */
const SHARES = 2;
const SETS_CLOCKS = 3;

/**
 * Launching and sharing both call this ahead of `ready`, so a missing app fails without the phone
 * being involved.
 */
function appArg({ args }: PhoneCall): string {
  const app = textArg(args.app);
  if (app) return app;
  throw new Error(mt('需要 app（App 名字或包名）', 'app (an app name or package name) is required'));
}

/**
 * Wraps the phone's own call alone, so that its rejection becomes what `phoneError` makes of it
 * for this app. What `findApp`, `refuseBlocked`, `denied` or `askPerApp` throw is raised outside
 * `work` and keeps its own wording.
 */
async function orPhoneError<Result>(call: PhoneCall, app: string, work: Promise<Result>): Promise<Result> {
  return work.catch((error) => {
    throw call.phoneError(error, app);
  });
}

/** The reading after an app was opened, which the lane's guard goes on from. */
async function arriveAt(call: PhoneCall, reading: PhoneSnap): Promise<PhoneSnap> {
  // The guard has to note the snapshot that `take` answers, which is also the one handed on for
  // showing.
  const snap = await call.take(reading);
  noteScreen(call.lane.guard, snap);
  return snap;
}

async function listApps(call: PhoneCall): Promise<PhoneToolResult> {
  await call.ready();
  const apps = await call.apps();
  // Any run of whitespace in a name, line breaks included, becomes one space, since the answer has
  // one app to a line: "My\nNotes" with the package a.b is listed as "My Notes (a.b)".
  const lines = apps.map(({ name, pkg }) => `${name.replace(/\s+/g, ' ').trim()} (${pkg})`);
  const head = mt(
    `这台手机上能打开的 App（${lines.length} 个）：`,
    `Apps that can be opened on this phone (${lines.length}):`,
  );
  return resultOf(call, { head: [head, ...lines].join('\n') });
}

async function launch(call: PhoneCall): Promise<PhoneToolResult> {
  const { args, lane } = call;
  const asked = appArg(call);
  await call.ready();
  const { pkg, name } = await call.findApp(asked);
  // Has to follow `findApp`: the block goes by the resolved package, whereas `asked` may be a
  // name.
  refuseBlocked(call, pkg);
  // Comes ahead of the card, so the user isn't asked about something that a rule forbids anyway.
  call.denied({ app: name });
  await call.askPerApp(pkg, name, tx('打开「{app}」', { app: name }));
  // Takes nothing but a literal true: "true" or 1 counts as not resuming, and the request then
  // carries no `resume` key at all.
  const resumed = args.resume === true;
  const reading = await orPhoneError(call, name, call.phone.launch({ pkg, ...(resumed && { resume: true }) }));
  const snap = await arriveAt(call, reading);
  // The text of an earlier share is forgotten once another launch has come through. If the launch
  // fails, this line isn't reached and the text stays.
  lane.shared = undefined;
  lane.records.push({ kind: 'launch', pkg, resumed });
  return showScreen(call, snap);
}

async function share(call: PhoneCall): Promise<PhoneToolResult> {
  const asked = appArg(call);
  const { text: words } = call.args;
  // Trimmed for the test only. The text goes to the phone as given, so its leading spaces and line
  // breaks are kept.
  if (typeof words !== 'string' || !words.trim())
    throw new Error(mt('需要 text（要分享的字）', 'text (what to share) is required'));
  const { length } = words;
  if (length > LONGEST_SHARE)
    throw new Error(
      mt(
        `一次最多分享 ${LONGEST_SHARE} 字（这次 ${length} 字）：分几次发，或者先压短`,
        `At most ${LONGEST_SHARE} characters per share (this is ${length}): split it up or shorten it`,
      ),
    );
  await call.ready();
  // Tested before the app is looked up and the user is asked, so that no card is shown for
  // something this phone can't do.
  if (call.acting() < SHARES) throw call.tooOld(mt('分享', 'sharing'));
  const { pkg, name } = await call.findApp(asked);
  refuseBlocked(call, pkg);
  call.denied({ app: name });
  await call.askPerApp(pkg, name, tx('把一段字分享到「{app}」', { app: name }));
  const reading = await orPhoneError(call, name, call.phone.share({ pkg, text: words }));
  // Set only after the phone has taken the text, so a failed share leaves the earlier value.
  // `launch` clears it.
  call.lane.shared = words;
  call.lane.records.push({ kind: 'cross', tool: 'phone_share' });
  const head = mt(
    `已经用安卓的「分享」把这段字（${length} 字）交给「${name}」，下面是现在的界面（一般是选聊天的分享页）。接着在这里选要发给的聊天、确认发送；以聊天里出现这条消息为准，别重复分享、重复发。`,
    `Handed the text (${length} characters) to "${name}" through Android's Share; below is the UI now (usually its share page for picking a chat). Next pick the chat to send it to and confirm sending; go by the message appearing in that chat, and do not share or send it twice.`,
  );
  return showScreen(call, await arriveAt(call, reading), { head });
}

async function setClock(call: PhoneCall): Promise<PhoneToolResult> {
  // All arguments are checked here, so a wrong time or date is refused before the phone is made
  // ready or the user asked.
  const clock = clockOf(call.args);
  await call.ready();
  // Taken off `phone` and called bare below, so an implementation must not rely on `this`. It may
  // also be absent, which counts as too old just as a low level does.
  const { clock: set } = call.phone;
  if (call.acting() < SETS_CLOCKS || !set)
    throw call.tooOld(
      mt(
        '设闹钟、计时器、日程（phone_clock）：先打开时钟、日历在界面上设',
        'alarms, timers and calendar events (phone_clock): open the clock or calendar app and set it in its UI for now',
      ),
    );
  // Which app will take the entry isn't known until the phone answers, so this general name serves
  // for the rule check and for errors.
  const label = clock.kind === 'event' ? mt('日历', 'Calendar') : mt('时钟', 'Clock');
  call.denied({ app: label, kind: clock.kind });
  // There is no package to ask about yet, so the key is made from the kind: `clock:alarm` and
  // `clock:timer` stay apart, although both cards name the same clock.
  await call.askPerApp(`clock:${clock.kind}`, clock.kind === 'event' ? tx('日历') : tx('时钟'), clockStep(clock));
  const { pkg, screen } = await orPhoneError(call, label, set(clock));
  call.lane.records.push({ kind: 'cross', tool: 'phone_clock' });
  // Falls back step by step: the app's known name, then the bare package, and the general label
  // when the phone named no package.
  const head = clockDone(clock, (pkg && (call.appName(pkg) ?? pkg)) || label);
  // The phone may answer without a screen. Then the guard has nothing to note, and the model gets
  // the sentence alone.
  if (screen) return showScreen(call, await arriveAt(call, screen), { head });
  return resultOf(call, { head });
}

/**
 * A function rather than a constant, so the `mt` texts are made at each call and not once when the
 * module loads.
 */
export const appTools = (): PhoneToolBody[] => {
  const app = text(mt('App 的名字或包名', 'The app, by name or package name'));
  return [
    {
      name: 'phone_apps',
      description: mt(
        '列出手机上能打开的 App 和它们的包名。',
        'List the apps that can be opened on the phone, with their package names.',
      ),
      parameters: parameters({}),
      run: listApps,
    },
    {
      name: 'phone_launch',
      description: mt(
        '在手机的后台屏上打开一个 App，返回它的界面。用户正在用的屏幕不受影响。',
        "Open an app on the phone's background screen and get its UI. The screen that the user is using is not disturbed.",
      ),
      parameters: parameters(
        { app },
        {
          resume: flag(
            mt(
              '回到它上次停下的那一页；默认从首页开始',
              'Go back to the page where it was left; by default it starts from its first page',
            ),
          ),
        },
      ),
      run: launch,
    },
    {
      name: 'phone_share',
      description: mt(
        '用手机的「分享」把一段字交给一个 App，不用点输入框。长的字、界面读不清的聊天用它；之后还要在分享页上选聊天、确认发送。',
        "Hand a text to an app through the phone's Share, without any text field. For long texts and for chats whose UI cannot be read; afterwards pick the chat on the share page and confirm sending.",
      ),
      parameters: parameters({ app, text: text(mt('要分享的字', 'What to share')) }),
      run: share,
    },
    {
      name: 'phone_clock',
      description: mt(
        '在手机上设闹钟、计时器，或往日历里加日程，走系统的标准入口。',
        "Set an alarm or a timer on the phone, or add an event to its calendar, through the system's standard entry.",
      ),
      parameters: parameters(
        { kind: choice(['alarm', 'timer', 'event'], mt('要设什么', 'What to set')) },
        {
          time: text(mt('alarm：几点，HH:MM', 'alarm: when, as HH:MM')),
          days: texts(
            mt(
              'alarm：每周哪几天重复（sun 到 sat），不重复就不给',
              'alarm: weekdays to repeat on (sun to sat), none for once',
            ),
          ),
          seconds: number(mt('timer：多少秒', 'timer: how many seconds')),
          title: text(mt('名字；event 必须给', 'A name; required for event')),
          start: text(
            mt(
              'event：开始，YYYY-MM-DD HH:MM；全天只写日期',
              'event: start, as YYYY-MM-DD HH:MM; the date alone for a whole day',
            ),
          ),
          end: text(mt('event：结束，同样的写法', 'event: end, in the same form')),
          place: text(mt('event：地点', 'event: place')),
        },
      ),
      run: setClock,
    },
  ];
};
