/*
 * Puts each kind of desktop step before the user as a card, unless `bypass` or an earlier answer
 * settles it. Programs and one-time kinds that were allowed for good are kept in two module-level
 * maps by conversation, so every permit object made for one `sid` shares them until
 * `forgetDesktopTrust` drops them. Risky steps, terminal commands and the loan of the mouse are
 * never remembered and get a new card each time. The methods hand back no verdict, so a caller is
 * held back only by a rejected promise.
 */
import { appKey, type DesktopStep, onOneLine, termCommand } from '@lumivane/ai/desktop';
import { allowedBy, type Reason, reasonText } from '@lumivane/ai/guard';
import type { Approval } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { askStep } from '../../guard/index.ts';

type Once = 'shot' | 'screen';

/** By conversation, the programs that it may operate unasked, and what it was allowed once. */
const trusted = new ChatMap<Set<string>>();
const granted = new ChatMap<Set<Once>>();

/**
 * Both maps have to go together, or a conversation would keep half of what it was allowed.
 */
export function forgetDesktopTrust(sid: string): void {
  trusted.delete(sid);
  granted.delete(sid);
}

/**
 * `Set.add` returns the set itself, so the first item of a conversation makes its set and later
 * ones join it; adding the same item twice changes nothing.
 */
const remember = <Item>(all: ChatMap<Set<Item>>, sid: string, item: Item) =>
  all.set(sid, (all.get(sid) ?? new Set<Item>()).add(item));

/**
 * In characters, and only for the title: a command of 75 is cut to its first 60 and `…`, while the
 * detail still shows it whole.
 */
const LONGEST_TITLE = 60;

function commandTexts(steps: readonly DesktopStep[], lines: string) {
  const { command: typed, opaque } = termCommand(steps);
  const command = typed.trimEnd();
  const short = command.length > LONGEST_TITLE ? `${command.slice(0, LONGEST_TITLE)}…` : command;
  // An empty command gets the note too, since the card then has nothing to show for what will be
  // typed.
  const note =
    opaque || !command
      ? tx('有些步骤看不出会往命令行里输入什么（补全、历史、粘贴等），实际跑的可能和下面显示的不一样。')
      : '';
  // Empty parts are filtered out before joining, so a missing note or command leaves no blank
  // paragraph.
  return {
    what: short || tx('（看不出会输入什么）'),
    detail: [command, note, lines].filter(Boolean).join('\n\n'),
  };
}

/** Asks once for each program, and every time for what may not be undone. `bypass` is asked at every card. */
export function createPermits(window: AppWindow, sid: string, bypass: () => boolean) {
  // The title is put on one line here, for every card, because program names and commands go into
  // it and may hold line breaks.
  const ask = async (card: Omit<Approval, 'always'>, signal?: AbortSignal) =>
    allowedBy(await askStep(window, sid, { ...card, title: onOneLine(card.title), always: true }, signal));

  return {
    async permitApp(tool: string, app: string, what: string, signal?: AbortSignal): Promise<void> {
      // Trust is looked up by `appKey`, the same key that `remember` stores below; the two must
      // stay alike or the card would come back each time.
      if (bypass() || trusted.get(sid)?.has(appKey(app))) return;
      const card = {
        tool,
        title: tx('让 AI 读取、操作「{app}」', { app }),
        detail: tx(
          '这一步：{what}\n\n选「这个应用都允许」后，这段对话里读取、操作「{app}」不再询问（提交、发送、删除这类仍然每次问）。',
          { what, app: onOneLine(app) },
        ),
        allLabel: tx('这个应用都允许'),
      };
      // Any other answer that gets this far lets just this step through and stores nothing.
      if ((await ask(card, signal)) === 'allowAll') remember(trusted, sid, appKey(app));
    },

    async permitOnce(kind: Once, tool: string, title: string, detail: string, signal?: AbortSignal): Promise<void> {
      if (bypass() || granted.get(sid)?.has(kind)) return;
      const card = { tool, title, detail, allLabel: tx('本次对话都允许') };
      if ((await ask(card, signal)) === 'allowAll') remember(granted, sid, kind);
    },

    async permitRisky(
      tool: string,
      app: string,
      steps: string,
      why: Reason | undefined,
      signal?: AbortSignal,
    ): Promise<void> {
      if (bypass()) return;
      // Only `blind` has wording of its own; any other reason is put as a first line in the
      // detail, and without a reason that line is left out.
      const texts =
        why === 'blind'
          ? {
              title: tx('按坐标点击：在「{app}」里', { app }),
              detail: tx('按坐标点到的是什么看不出来，可能是提交、发送、删除，每次都要你确认。\n{steps}', { steps }),
            }
          : {
              title: tx('可能是提交 / 发送 / 删除：在「{app}」里操作', { app }),
              detail: [
                ...(why ? [reasonText(why)] : []),
                tx('这一步可能不能撤销，每次都要你确认。\n{steps}', { steps }),
              ].join('\n'),
            };
      // With `allLabel: null` there is no answer for the whole conversation to store, so the
      // result is dropped.
      await ask({ tool, ...texts, allLabel: null }, signal);
    },

    async permitTerminal(
      tool: string,
      app: string,
      steps: readonly DesktopStep[],
      lines: string,
      signal?: AbortSignal,
    ): Promise<void> {
      if (bypass()) return;
      const { what, detail } = commandTexts(steps, lines);
      const card = {
        title: tx('在「{app}」里跑命令：{what}', { app, what }),
        detail: tx('终端里每一步都是在跑命令，每次都要你确认。\n{detail}', { detail }),
      };
      await ask({ tool, ...card, allLabel: null }, signal);
    },

    /** Asks the user to lend the real mouse and keyboard for so long. */
    async lendMouse(tool: string, seconds: number, what: string, signal?: AbortSignal): Promise<true> {
      // Checked at the moment of asking, so a bypass switched on since the last card already
      // counts.
      if (bypass()) return true;
      const card = {
        title: tx('借用你的鼠标键盘 {n} 秒？', { n: seconds }),
        detail: tx('AI 要用真的鼠标：{what}\n借用期间屏幕右上角有提示条，随时可以点「停止」收回。', { what }),
      };
      await ask({ tool, ...card, allLabel: null }, signal);
      return true;
    },
  };
}

export type Permits = ReturnType<typeof createPermits>;
