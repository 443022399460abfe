/*
 * Builds the tools with which a bot works the browser on its own screen, and one that asks the
 * owner to take over. A browser tool joins a declaration with a binding, by which the call is
 * judged, and an act, which carries it out. Calls run through `onScreen`, which obtains the
 * screen, reports progress while the owner holds it and compares its generation with the one
 * recorded last. The tools of one `browserTools` call share that record, so they must be used
 * together for one model conversation.
 */
import type { BotId } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { BROWSER_TOOL_DECLS, type BrowserToolName } from '../../page-scripts/index.ts';
import { choice, parameters, text } from '../../tool-schema/index.ts';
import type { BotScreen, Clock, PageText, ScreenProvider, ToolsetContext } from '../ports/index.ts';
import { checkComputerAsk, SCREEN_REASONS } from '../proposals/index.ts';
import { base64Of } from '../texts/index.ts';
import { type Args, type BotTool, botTool, type CallContext, type Reply } from './tool.ts';

export interface BrowserContext {
  bot: BotId;
  screens: ScreenProvider;
  clock: Clock;
  judged: ToolsetContext['judged'];
  /** The bot's screen, awake and for this run alone. */
  use(signal?: AbortSignal): Promise<BotScreen>;
}

/** Somebody who works there for long must not look like a run that hangs. */
const SIGN_OF_LIFE = 5 * 60_000;

/** What is different on a screen of the bot's own. */
const OWN_WORDS = (): Partial<Record<BrowserToolName, string>> => ({
  browser_tabs: mt('列出你的屏幕上的标签页。', 'List the tabs on your screen.'),
  browser_open: mt(
    '在你自己的屏幕上打开网址，返回带编号的可交互元素和正文。要登录、要运行脚本、要点击和填写的网页用它；只是查资料，web_search 和 web_fetch 更快。',
    'Open an address on your own screen. Returns the numbered interactive elements and the text. Use it for pages that need a sign-in, scripts, clicks or typing; plain research is faster with web_search and web_fetch.',
  ),
  browser_type: mt(
    '往输入框里填字（替换原有内容），或者在下拉框里选一项。密码、验证码、卡号框也用它，text 留空：主人会收到一张卡片，自己填进去，你看不到内容。',
    'Fill in a field, replacing its content, or choose an option of a dropdown. Use it for passwords, verification codes and card numbers too, with an empty text: your owner gets a card and fills the box in; you never see what.',
  ),
});

/**
 * An argument that was left out becomes an empty string and not the word `undefined` or `null`; a
 * number such as 4 becomes `4`.
 */
const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

/** The browser on the bot's own screen. */
export function browserTools({ bot, screens, clock, judged, use }: BrowserContext): BotTool[] {
  /** Whose element numbers the model has. */
  let generation: number | undefined;

  // Runs `work` on the screen that `use` yields, and tells whether the generation differs from the
  // recorded one. On the first call nothing is recorded, so `changed` is false. With 1 recorded
  // and the screen at 2 it is true, and the next call at 2 gives false again.
  async function onScreen<T>({ progress, signal }: CallContext, work: (screen: BotScreen) => Promise<T>) {
    // The timer starts before `use`, so the wait for the screen is covered too. A screen that
    // `screens` doesn't know counts as held by the bot and gives no message.
    const alive = clock.every(SIGN_OF_LIFE, () => {
      if ((screens.get(bot)?.control.holder() ?? 'bot') !== 'bot')
        progress(mt('主人正在操作这块屏幕…', 'Your owner is using the screen…'));
    });
    try {
      const screen = await use(signal);
      const result = await work(screen);
      // Compared after `work`, so that a change during the work counts as well. If `work` throws,
      // the record stays as it was and the next call that succeeds still finds the change.
      const changed = generation !== undefined && generation !== screen.gen();
      generation = screen.gen();
      return { result, changed };
    } finally {
      // Needed on failure too, or the timer would go on reporting progress for a call that has
      // ended.
      alive();
    }
  }

  const anew = () =>
    mt(
      '（这块屏幕刚才睡过，或者主人用过：以前的元素编号作废，以这次的为准。）',
      '(The screen has slept, or your owner has used it: earlier element numbers no longer count, only these.)',
    );

  // Arguments are converted here: flags count only when they are exactly `true`, and a tab that
  // was left out goes on as an empty string. The call id leads `judged` to what was seen when the
  // call was judged.
  const acts: Record<BrowserToolName, (screen: BotScreen, args: Args, id: string) => Promise<PageText | Reply>> = {
    async browser_tabs({ browser }) {
      const tabs = await browser.tabs();
      const lines = tabs.map(({ id, title, url }) => `${id} ${title || mt('（无标题）', '(untitled)')} — ${url}`);
      return { text: lines.join('\n') || mt('没有标签页', 'No tabs') };
    },
    browser_open: ({ browser }, { url, new_tab }) => browser.open(textOf(url), new_tab === true),
    browser_read: ({ browser }, { tab, full }) => browser.read(textOf(tab), full === true),
    async browser_screenshot({ browser }, { tab }) {
      const { jpeg, w, h } = await browser.screenshot(textOf(tab));
      return { text: `${w} × ${h}`, images: [{ data: base64Of(jpeg), mimeType: 'image/jpeg' }] };
    },
    // Nothing that was judged means that there is nothing to act on.
    browser_click: ({ browser }, { ref, tab }, id) =>
      browser.click(Number(ref), textOf(tab), judged(id)?.seen?.element ?? null),
    // As with a click, null stands for an element that wasn't judged. An empty text is passed on
    // like any other, since the description gives it a meaning: the owner fills in the field.
    browser_type: ({ browser }, { ref, text: words, submit, append, tab }, id) =>
      browser.type(
        Number(ref),
        textOf(words),
        { submit: submit === true, append: append === true },
        textOf(tab),
        judged(id)?.seen?.element ?? null,
      ),
    // Unlike a click, a key without a judged focus passes `undefined` and not null.
    browser_press: ({ browser }, { key, tab }, id) =>
      // Keys that only move about are judged without a look at the page.
      browser.press(textOf(key), textOf(tab), judged(id)?.seen?.focus),
    // A missing amount stays `undefined`, because `Number(undefined)` would hand NaN to the
    // screen.
    browser_scroll: ({ browser }, { direction, amount, tab }) =>
      browser.scroll(textOf(direction), amount === undefined ? undefined : Number(amount), textOf(tab)),
    browser_back: ({ browser }, { tab }) => browser.back(textOf(tab)),
  };

  // Looking tools share one effect and are told apart by host, while click, type and press belong
  // to the page family. `look` can be called above its definition because function declarations
  // are hoisted.
  const bindings: Record<BrowserToolName, BotTool['binding']> = {
    ...{ browser_tabs: look(), browser_read: look(), browser_screenshot: look() },
    ...{ browser_scroll: look(), browser_back: look() },
    browser_open: { family: 'address', effect: 'browser_open' },
    browser_click: { family: 'page', act: 'click' },
    browser_type: { family: 'page', act: 'type' },
    browser_press: { family: 'page', act: 'press' },
  };

  /** Named by the tab, since a page may have led elsewhere by itself. */
  function look(): BotTool['binding'] {
    const target = ({ tab }: Args) => {
      const { tabs = [], active } = screens.get(bot)?.state() ?? {};
      const shown = tabs.find(({ id }) => id === (textOf(tab).trim() || active));
      const host = URL.parse(shown?.url ?? '')?.hostname;
      return host ? { host } : {};
    };
    return { family: 'own', effect: 'browser_view', target };
  }

  // Tools without an entry here keep the description of their declaration.
  const words = OWN_WORDS();
  return [
    ...BROWSER_TOOL_DECLS().map((declaration) => {
      const { name } = declaration;
      return botTool(
        { ...declaration, description: words[name] ?? declaration.description },
        bindings[name],
        async (args, call) => {
          // The call's own id is handed to the act, so that it acts on the judgement of this call
          // and no other. The notice goes before the result, because the numbers in that result
          // are the ones that count from now on.
          const { result, changed } = await onScreen(call, (screen) => acts[name](screen, args, call.id));
          const { text: said } = result;
          const images = 'images' in result ? result.images : undefined;
          return { text: changed ? `${anew()}\n${said}` : said, ...(images && { images }) };
        },
      );
    }),
    botTool(
      {
        name: 'browser_request_owner',
        label: tx('请你操作屏幕'),
        description: mt(
          '屏幕上有只能主人自己做的事（过人机验证、扫码、要几步的登录）时，请他接管。只是填一个密码或验证码，用 browser_type。',
          'Asks your owner to take over when something on your screen only they can do: a human check, a code to scan, a sign-in of several steps. For a single password or code use browser_type.',
        ),
        parameters: parameters({
          why: choice([...SCREEN_REASONS], mt('为什么', 'Why')),
          task: text(mt('一句话告诉主人要做什么', 'What to do, in one sentence for your owner')),
        }),
      },
      { family: 'own', effect: 'internal' },
      async (args, call) => {
        // Only the screen itself is wanted; going through `onScreen` keeps the progress messages
        // while waiting for it.
        const { result: screen } = await onScreen(call, async (awake) => awake);
        const { tabs, active } = screen.state();
        const url = tabs.find(({ id }) => id === active)?.url;
        // `host` keeps a port, as in `shop.test:8443`, where the `hostname` used by `look` drops
        // it. Without an active tab both address and host are left out of the request.
        const host = URL.parse(url ?? '')?.host;
        const pause = checkComputerAsk(args, { id: screen.id, ...(url && { url }), ...(host && { host }) });
        // The owner isn't awaited here: the call returns at once and carries the pause in its
        // details.
        return { text: mt('等主人操作。', 'Waiting for your owner.'), details: { pause } };
      },
    ),
  ];
}
