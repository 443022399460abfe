/*
 * Scrolls through an app and reads as it goes, either to gather the text of several screens or to
 * reach a given text. Both tools begin with `start`, which makes the first reading and asks per
 * app, and then draw screens from the generator `scrolled`. A scroll is made only when the loop
 * asks for the next screen, so a `break` there also ends the scrolling. `call.take` gets just one
 * reading, the last one kept, after the loop.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { onOneLine } from '../../desktop/index.ts';
import { choice, number, parameters, text } from '../../tool-schema/index.ts';
import type { PhoneCall, PhoneToolBody, PhoneToolResult } from '../call.ts';
import type { PhoneDirection, PhoneSnap } from '../native.ts';
import {
  foldForCompare,
  joinScrolledLines,
  mostlyEmptyBand,
  phoneScreenHeader,
  phoneTextLines,
  SCROLL_DIRECTION_TEXT,
  sameScreenLines,
} from '../screen/index.ts';
import { noApp, refuseBlocked, resultOf, showScreen, textArg } from './result.ts';

const DEFAULT_SCREENS = 5;
const MAX_SCREENS = 15;
const MAX_SCROLLS = 30;
const LONGEST_TEXT = 24_000;

interface Screen {
  snap: PhoneSnap;
  lines: string[];
}

/** What scrolls: the largest list of the screen, or else all of it. */
function bandOf({ elements }: PhoneSnap, height = Number.POSITIVE_INFINITY): { top: number; bot: number } {
  const area = ({ b: [left, top, right, bottom] }: PhoneSnap['elements'][number]) => (right - left) * (bottom - top);
  // With a list of 720 by 1200 (864,000) and a strip of 720 by 100 (72,000), the list sets the
  // band. Lines above and below it, such as fixed bars, then stay out of the comparison between
  // screens.
  const [list] = elements.filter(({ f }) => f?.includes('s')).sort((a, b) => area(b) - area(a));
  return list ? { top: list.b[1], bot: list.b[3] } : { top: 0, bot: height };
}

async function readScreen(call: PhoneCall, reading: PhoneSnap): Promise<Screen> {
  let snap = reading;
  const band = bandOf(snap, call.screen()?.height);
  // The second reading replaces the first, so the next scroll names the `gen` of this one. The
  // band stays as measured on the first reading.
  if (snap.app && mostlyEmptyBand(snap.elements, band)) snap = await call.phone.observe({ ocr: true });
  return { snap, lines: phoneTextLines(snap.elements, band) };
}

const directionOf = ({ args }: PhoneCall): PhoneDirection => (args.direction === 'up' ? 'up' : 'down');

/** The screens of an app, one scroll after another, until it ends, another app comes or the user speaks. */
async function* scrolled(call: PhoneCall, first: PhoneSnap, direction: PhoneDirection, scrolls: number) {
  let screen = await readScreen(call, first);
  yield { ...screen, isEnd: false };
  for (let done = 0; done < scrolls && !call.interrupted(); done++) {
    // An abort throws and drops what was read, whereas `call.interrupted()` merely ends the loop,
    // so the caller still answers with the screens it has.
    call.signal?.throwIfAborted();
    const steps = [{ action: 'scroll' as const, direction, wait_stable: true as const }];
    const { steps: results, ...reading } = await call.phone.act({ gen: screen.snap.gen, steps });
    // The permission from `start` holds for the first app only. The screen of another app is not
    // yielded, so its text never reaches the result.
    if (reading.app !== first.app) return;
    const next = await readScreen(call, reading);
    // A scroll that reports failure counts as the end, and so does one after which the lines are
    // the same as before.
    const isEnd = results[0]?.ok === false || sameScreenLines(screen.lines, next.lines);
    screen = next;
    yield { ...screen, isEnd };
    if (isEnd) return;
  }
}

async function start(call: PhoneCall, step: (app: string) => string): Promise<{ snap: PhoneSnap; name: string }> {
  await call.ready();
  const snap = await call.phone.observe({});
  if (!snap.app) throw noApp();
  // A blocked app is refused before the question for permission, and both come before the first
  // scroll.
  refuseBlocked(call, snap.app);
  const name = call.appName(snap.app) ?? snap.app;
  await call.askPerApp(snap.app, name, step(name));
  return { snap, name };
}

async function collect(call: PhoneCall): Promise<PhoneToolResult> {
  const direction = directionOf(call);
  // A missing or unreadable number, and 0, fall back to 5. The next line keeps the rest within 1
  // and 15: 40 becomes 15, and -3 becomes 1.
  const wanted = Math.round(Number(call.args.screens)) || DEFAULT_SCREENS;
  const screens = Math.min(MAX_SCREENS, Math.max(1, wanted));
  const { snap, name } = await start(call, (app) => tx('读「{app}」里好几屏的内容', { app }));
  let lines: string[] = [];
  let latest = snap;
  let read = 0;
  let isEnd = false;
  let gaps = 0;
  // The first screen comes without a scroll, so 5 screens take 4 scrolls.
  for await (const screen of scrolled(call, snap, direction, screens - 1)) {
    const { lines: all, joined } = joinScrolledLines(lines, screen.lines, direction);
    lines = all;
    if (!joined) gaps++;
    latest = screen.snap;
    isEnd = screen.isEnd;
    // The screen that shows the end repeats the one before it or follows a failed scroll, so it is
    // not counted. If the third scroll changes nothing, `read` stays at 3.
    if (!isEnd) read++;
    if (lines.join('\n').length > LONGEST_TEXT) break;
  }
  latest = await call.take(latest);
  // The lines run from top to bottom whichever way the scrolling went. What was read last
  // therefore stands at the front after scrolling up and at the back after scrolling down: of
  // 26,000 characters read downwards, the first 2,000 are cut.
  const whole = lines.join('\n');
  // What was read last is what the model has scrolled for.
  const shown = direction === 'up' ? whole.slice(0, LONGEST_TEXT) : whole.slice(-LONGEST_TEXT);
  const notes = [
    isEnd && (direction === 'up' ? mt('已经到顶', 'the top was reached') : mt('已经到底', 'the bottom was reached')),
    !isEnd && mt('后面还有', 'there is more'),
    gaps > 0 &&
      mt(`有 ${gaps} 处没接上，中间可能漏了`, `${gaps} places did not join up, so something may be missing there`),
    shown.length < whole.length && mt('太长，只留了最后读到的', 'too long: only what was read last is kept'),
  ].filter(Boolean);
  const head = mt(
    `「${name}」里读了 ${read} 屏，按从上到下的顺序（${notes.join('，')}）：`,
    `Read ${read} screens of "${name}", from top to bottom (${notes.join('; ')}):`,
  );
  return resultOf(call, {
    head: `${head}\n${shown || mt('（没有读到字）', '(no text was read)')}`,
    after: phoneScreenHeader(latest, name),
  });
}

async function find(call: PhoneCall): Promise<PhoneToolResult> {
  const direction = directionOf(call);
  const wanted = textArg(call.args.text);
  const { snap } = await start(call, (app) =>
    wanted
      ? tx('在「{app}」里滚动找「{text}」', { app, text: onOneLine(wanted.slice(0, 80)) })
      : tx('在「{app}」里滚到头', { app }),
  );
  const sought = foldForCompare(wanted);
  let latest = snap;
  let isFound = false;
  let isEnd = false;
  for await (const screen of scrolled(call, snap, direction, MAX_SCROLLS)) {
    latest = screen.snap;
    isEnd = screen.isEnd;
    // Every line includes the empty string, so without the first test a call with no text would
    // stop on the first screen instead of going to the end. A text that is already visible is
    // found with no scroll at all.
    isFound = wanted !== '' && screen.lines.some((line) => foldForCompare(line).includes(sought));
    if (isFound) break;
  }
  latest = await call.take(latest);
  const end = direction === 'up' ? mt('顶', 'top') : mt('底', 'bottom');
  const stopped = isEnd
    ? mt(`滚到${end}了`, `The ${end} was reached`)
    : mt('还没到头就停下了', 'Stopped before the end');
  const missing = wanted && !isFound ? mt(`，没找到「${wanted}」`, `, and "${wanted}" was not found`) : '';
  const head = isFound
    ? mt(`找到「${wanted}」了。`, `"${wanted}" is on the screen.`)
    : `${stopped}${missing}${mt('。', '.')}`;
  // Unlike `collect`, this shows the whole last screen, and its picture if the reading has one.
  return showScreen(call, latest, { head });
}

export const scrollTools = (): PhoneToolBody[] => {
  const direction = choice(['up', 'down'], SCROLL_DIRECTION_TEXT());
  return [
    {
      name: 'phone_collect',
      description: mt(
        '一边滚动一边读，把好几屏的字接成一篇返回。读聊天记录、长列表用它，不要自己一屏一屏地滚。',
        'Read while scrolling, and get the text of several screens in one piece. For chat histories and long lists, instead of scrolling screen by screen yourself.',
      ),
      parameters: parameters(
        { direction },
        {
          screens: number(
            mt(
              `读几屏，最多 ${MAX_SCREENS}，默认 ${DEFAULT_SCREENS}`,
              `How many screens, at most ${MAX_SCREENS}, default ${DEFAULT_SCREENS}`,
            ),
          ),
        },
      ),
      run: collect,
    },
    {
      name: 'phone_find',
      description: mt(
        '一直滚动，直到看见某段字；不给 text 就滚到头。',
        'Scroll until a text shows, or to the very end without one.',
      ),
      parameters: parameters({ direction }, { text: text(mt('要找的字', 'The text to find')) }),
      run: find,
    },
  ];
};
