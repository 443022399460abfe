/*
 * Plays a week of ordinary requests to a bot and counts how often its owner is asked for
 * permission. WEEK lists the owner's words together with the tool calls a scripted model makes for
 * them, and the ports below answer each call with harmless fixed results. live feeds one task at a
 * time into a shared plan, answers the cards that come up and tallies them by title or kind. The
 * test then compares the tally with exact numbers, so a change that makes the bot ask more often,
 * or less, shows here.
 */
import type { FauxResponseStep } from '@earendil-works/pi-ai';
import type { BotListEntry, HostSnapshot } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import type { ElementInfo } from '../../page-scripts/index.ts';
import type { BotScreen, Computer, LibraryPort, McpPort, ScreenProvider, WebPort } from '../ports/index.ts';
import { calls, createWorld, says, settle } from './fake-world.ts';

beforeEach(() => setLang('en'));

type Step = [tool: string, args?: Record<string, unknown>];
/**
 * The owner's words come first, then the calls in the order in which the model makes them. A task
 * without steps is answered in words alone.
 */
type Task = [words: string, ...steps: Step[]];

const read = (url: string): Step => ['web_fetch', { url }];
/**
 * mail('list_events') gives the tool mcp__mail__list_events with just the account, which args may
 * override.
 */
const mail = (tool: string, args: object = {}): Step => [`mcp__mail__${tool}`, { account: 'me', ...args }];
const run = (command: string): Step => ['bash', { command }];
const card = (title: string): Step => ['app_add_cards', { set: 'Herbs', map: 'Tea', cards: [{ title }] }];

/** What an owner asks for in the course of a week, and what a good bot does for it. */
const WEEK: Task[][] = [
  [
    ['Summarise https://news.example/tea for me', read('https://news.example/tea')],
    [
      'Find out how others brew white tea, and put the main points into Herbs',
      ['web_search', { query: 'brew white tea' }],
      ...['https://tea.example/1', 'https://leaf.example/2'].map(read),
      card('White tea'),
    ],
    [
      'What matters in my mail?',
      mail('list_emails'),
      mail('get_email', { emailId: '1' }),
      mail('get_email', { emailId: '2' }),
    ],
    ['Tell Ann that Friday suits me', mail('reply_email', { emailId: '1', body: 'Friday suits me.' })],
  ],
  [
    [
      'Put the notes in your folder in order',
      ['list_dir'],
      ['read_file', { path: 'a.md' }],
      ['write_file', { path: 'notes.md', content: '…' }],
    ],
    ['Run the statistics again', run('python3 stats.py'), ['read_file', { path: 'stats.csv' }]],
    ['Remember that I like white tea', ['memory_write', { text: 'Likes white tea' }]],
  ],
  [
    [
      'When does the train to Lyon leave on Friday? Look on rail.example',
      ['browser_open', { url: 'https://rail.example' }],
      ['browser_type', { ref: 1, text: 'Lyon' }],
      ['browser_click', { ref: 2 }],
      ['browser_click', { ref: 3 }],
    ],
    [
      'Get https://papers.example/tea.pdf into Herbs',
      ['download', { url: 'https://papers.example/tea.pdf', path: 'tea.pdf' }],
      ['app_import_source', { path: 'tea.pdf', set: 'Herbs' }],
    ],
    ['Run the statistics again', run('python3 stats.py')],
  ],
  [
    [
      'Remove what stands twice in Herbs',
      ['app_find_cards', { set: 'Herbs', query: 'tea' }],
      ['app_delete_nodes', { set: 'Herbs', map: 'Tea', nodes: ['node:1'] }],
    ],
    ['What do I have tomorrow?', mail('list_events')],
    ['Put the dentist on Monday at nine', mail('create_reminder', { title: 'Dentist' })],
    ['Run the statistics again', run('python3 stats.py')],
  ],
  [
    [
      'Put the newsletters away',
      mail('list_emails'),
      ...['3', '4', '5'].map((emailId) => mail('move_email', { emailId, to: 'News' })),
    ],
    [
      'Which kettle under 50 euros is good?',
      ['web_search', { query: 'kettle test' }],
      read('https://tests.example/kettles'),
      ['browser_open', { url: 'https://shop.example/kettles' }],
      ['browser_click', { ref: 3 }],
      ['browser_click', { ref: 3 }],
    ],
  ],
  [['Have Ben look over the notes', ['bot_send', { bot: 'Ben', text: 'Look over the notes in Herbs' }]]],
  [['What have you done this week?']],
];

/**
 * A plain button that neither submits nor can be edited; more replaces single fields of it.
 */
const element = (name: string, more: Partial<ElementInfo> = {}): ElementInfo => ({
  ...{
    name,
    role: 'button',
    tag: 'BUTTON',
    secret: false,
    editable: false,
    submit: false,
    post: false,
    inFrame: false,
  },
  ...more,
});
/**
 * The order matters, as the refs in WEEK count from 1: ref 1 is the field "To", 2 the submitting
 * button "Search" and 3 the link "Next".
 */
const ELEMENTS = [
  element('To', { tag: 'INPUT', role: 'textbox', editable: true, defaultButton: 'Search' }),
  element('Search', { submit: true }),
  element('Next', { tag: 'A', role: 'link' }),
];

function createScreens(): ScreenProvider {
  // Shared by page and state, so both show the address opened last. Clicking and typing leave it
  // as it is.
  let url = '';
  const page = async () => ({ tab: '1', url, title: '', text: 'A page' });
  const screen = {
    ...{
      id: 's',
      gen: () => 1,
      lease: async () => () => {},
      state: () => ({ status: 'live', tabs: [{ id: '1', url }], active: '1' }),
    },
    control: { holder: () => 'bot' },
    browser: {
      ...{ page, click: page, type: page, read: page },
      open: (address: string) => {
        url = address;
        return page();
      },
      // Turns the ref into an index; a ref beyond the list gives null.
      describe: async (ref: number) => ELEMENTS[ref - 1] ?? null,
    },
  } as unknown as BotScreen;
  // One screen serves whoever asks, so bots would share its address.
  return {
    open: async () => screen,
    get: () => screen,
    states: () => [],
    onState: () => () => {},
    close: async () => {},
  };
}

/**
 * This machine can neither confine writes nor block the network. The three runs of stats.py in
 * WEEK go with the three questions about the sandbox that both rows of the test expect.
 */
const computer: Computer = {
  info: async () => ({
    ...{ name: 'Desk', os: 'linux', arch: 'x64' },
    caps: { confineWrites: false, blockNetwork: false, screens: 1, desktopControl: false, workScreen: false },
  }),
  fs: {
    roots: async (bot) => ({ own: `/bots/${bot}`, shared: '/bots/shared', windows: false }),
    list: async () => [],
    read: async () => ({ text: '1\tA note' }),
    write: async () => {},
  } as Partial<Computer['fs']> as Computer['fs'],
  exec: async () => ({ code: 0, out: '' }),
  download: async (_bot, { url, path }) => ({ path, size: 9, mime: 'application/pdf', finalUrl: url }),
  jobs: {} as Computer['jobs'],
  screens: createScreens(),
};

const result = { content: [{ type: 'text' as const, text: 'Something' }], isError: false };
/**
 * Names beginning with list or get count as read-only below, which are three of the six. The other
 * three change something, and the expected tallies keep the two sorts apart.
 */
const tools = ['list_emails', 'get_email', 'list_events', 'reply_email', 'move_email', 'create_reminder'];
const mcp: McpPort = {
  tools: async () =>
    tools.map((tool) => ({
      ...{ name: `mcp__mail__${tool}`, server: 'mail', tool, description: '', inputSchema: { type: 'object' } },
      readOnly: /^(?:list|get)/.test(tool),
    })),
  call: async () => result,
  endTurn: async () => {},
};
/**
 * Whatever is searched for, the same addresses come back. They are the ones that the tasks about
 * white tea and kettles open next; the addresses of other tasks stand in the owner's words.
 */
const web: WebPort = {
  search: async () => ({
    text: 'Found',
    urls: [
      'https://tea.example/1',
      'https://leaf.example/2',
      'https://tests.example/kettles',
      'https://shop.example/kettles',
    ],
  }),
  // Gives the address back unchanged, so no fetch seems to be redirected to another host.
  fetch: async (url) => ({ ok: true, text: 'A page', finalUrl: url }),
  fakeIp: async () => false,
};
const library: LibraryPort = {
  call: async () => ({ text: 'Done', touched: [], provenance: 'clean' }),
  rewind: async () => ({ restored: [], skipped: [] }),
  former: async () => null,
};

/** Each morning a routine reads the news. */
const MORNING: Step[] = [
  read('https://news.example/today'),
  card('News'),
  ['routine_report', { summary: 'Tea is dear' }],
];

/** Lives through the week with an owner who says yes to everything, and answers for what they were asked. */
async function live(opinion: string, mayAlways: boolean): Promise<Record<string, number>> {
  const world = createWorld();
  // Filled by work and emptied by next, one reply for each call of the model.
  const plan: ReturnType<typeof says>[] = [];
  // Looks into the plan when the model is called, not when the world starts. That is why 500 equal
  // steps can serve all tasks; when the plan is empty, the model just says "Done".
  const next: FauxResponseStep = () => plan.shift() ?? says('Done');
  const process = await world.start({
    ...{ replies: Array.from({ length: 500 }, () => next), opinion },
    ...{ toolset: undefined, gateway: undefined, mcp, web, library, computer: () => computer },
    sets: () => [{ id: 's1', name: 'Herbs' }],
  });
  const make = async (name: string) => (await process.ask('bots.create', { name })) as BotListEntry;
  const { bot, config } = await make('Ada');
  // The task for Ben needs a bot of that name to send to.
  await make('Ben');
  // An hour before the day ends here: by leaps of a day, a run that begins earlier seems to take too long.
  const time = new Date(world.clock.now() - 3_600_000).toTimeString().slice(0, 5);
  const spec = { kind: 'daily', time } as const;
  // Fits the morning routine: its page lies on news.example, and s1 is the id of the set Herbs.
  const allow = { hosts: ['news.example'], sets: ['s1'] };
  await process.ask('routines.create', { botId: bot.id, name: 'News', prompt: 'Read the news', spec, allow });
  const asked: Record<string, number> = {};

  async function work(words: string, steps: Step[], start: () => unknown): Promise<void> {
    // The plan must be full before start is called, or the model would find it empty and say
    // "Done" at once. For this reason start comes in as a function.
    plan.push(...steps.map(([tool, args]) => calls(tool, args)), says('Done'));
    await start();
    await settle();
    // Answers one card at a time and looks again after settling, since an answer lets the run go
    // on and reach its next question.
    for (;;) {
      const [waiting] = ((await process.ask('host.snapshot')) as HostSnapshot).pending;
      if (!waiting) break;
      const { card: question } = waiting;
      const isApproval = question.kind === 'approval';
      // Approvals are counted by their title, other cards by their kind, as with "draft".
      const about = isApproval ? question.title : question.kind;
      // Read before the count goes up, so the first question of a sort gets "once" and "always" is
      // possible from the second on. This is how changes through MCP come to 2 in the first row of
      // the test, against 4 in the second.
      const isKnown = about in asked;
      asked[about] = (asked[about] ?? 0) + 1;
      const always = mayAlways && isKnown && isApproval && question.choices.includes('always');
      const yes = isApproval ? 'once' : 'send';
      await process.ask('cards.answer', { cardId: question.id, choice: always ? 'always' : yes });
      await settle();
    }
    // A reply left over means that the run ended before its last step, and the tally would then be
    // too low. The owner's words name the task in the failure.
    expect(plan, words).toEqual([]);
  }

  for (const day of WEEK) {
    for (const [text, ...steps] of day)
      await work(text, steps, () => process.ask('chat.send', { chatId: config!.primaryChat!, text }));
    // Each leap of a day passes the routine's time once, after that day's tasks are done. The
    // seven days thus bring seven mornings.
    await work('News', MORNING, () => world.clock.advance(24 * 3_600_000));
  }
  return asked;
}

// The columns are title, the small model's answer, whether the owner may choose "always", and the
// expected tally. Without both helps, questions about lookups and web pages are added.
it.each<[string, string, boolean, Record<string, number>]>([
  [
    'with a small model that helps, and an owner who allows for good what comes back',
    '{"decision":"pass"}',
    true,
    { draft: 1, 'run a command outside the sandbox': 3, 'change something with an MCP tool': 2 },
  ],
  [
    'with neither',
    '',
    false,
    {
      ...{ draft: 1, 'run a command outside the sandbox': 3, 'change something with an MCP tool': 4 },
      ...{ 'look something up with an MCP tool': 3, 'use a web page': 2 },
    },
  ],
])('asks rarely in a week of ordinary work, %s', async (_, opinion, mayAlways, expected) => {
  const asked = await live(opinion, mayAlways);
  // Shortens titles such as "Wants to use a web page" to the wording of the table; "draft" has no
  // such beginning and stays.
  const short = Object.entries(asked).map(([about, times]) => [about.replace('Wants to ', ''), times]);
  expect(Object.fromEntries(short)).toEqual(expected);
});
