import { type ModelRequest, startFakeModel } from '../tests/harness/fake-model.ts';
import { startApplication } from '../tests/harness/index.ts';
import { sandboxWithSets } from './libraries.ts';
import { median } from './measuring.ts';

const set = 'Set 0';
const tree = (count: number, children: object[] = []) =>
  Array.from({ length: count }, (_, at) => ({
    title: `Topic ${at}`,
    note: 'What there is to say about it.',
    children,
  }));
/** 8 + 8 × 4 + 8 × 4 × 5 cards. */
const cards = tree(8, tree(4, tree(5)));

const CALLS = {
  add: { name: 'app_add_cards', args: { set, cards }, answer: 'Added 200 card' },
  findInSet: { name: 'app_find_cards', args: { set, query: 'card 17' }, answer: '1 card(s) found' },
  findCommon: { name: 'app_find_cards', args: { query: 'years folder' }, answer: 'card(s) found' },
  // No card has it, so every word of every card counts.
  findRare: { name: 'app_find_cards', args: { query: 'photosynthesis' }, answer: 'No card matches' },
};

/** For each call, the usual time from the model's asking to its being told, in a library of so many sets. */
async function timeCalls(sets: number): Promise<Record<keyof typeof CALLS, number>> {
  await using model = await startFakeModel();
  const app = await startApplication({ sandbox: sandboxWithSets(sets), env: model.env, language: 'en' });
  await app.page.getByText(set, { exact: true }).first().waitFor({ state: 'attached' });

  async function time({ name, args, answer }: { name: string; args: object; answer: string }): Promise<number> {
    let [asked, took, told] = [0, 0, ''];
    const ask = () => {
      asked = performance.now();
      return { tools: [{ name, args }] };
    };
    model.reply(ask, ({ last }: ModelRequest) => {
      [took, told] = [performance.now() - asked, last];
      return 'Done';
    });
    await app.page.evaluate(async (root) => {
      const sid = '.vibe::bench';
      await window.kq.agent.reset(sid);
      await window.kq.agent.configure(sid, { root, perm: 'bypass' });
      await window.kq.agent.prompt(sid, 'Go');
    }, app.sandbox.home);
    if (!told.includes(answer)) throw new Error(`${name} answered: ${told.slice(0, 200)}`);
    return took;
  }

  async function usual(call: keyof typeof CALLS, rounds: number): Promise<number> {
    const times: number[] = [];
    for (let round = 0; round < rounds; round++) {
      times.push(await time(CALLS[call]));
      if (call === 'add') await time({ name: 'app_undo', args: {}, answer: 'Undone' });
    }
    return median(times);
  }

  try {
    const [findInSet, findCommon] = [await usual('findInSet', 15), await usual('findCommon', 15)];
    return { findInSet, findCommon, findRare: await usual('findRare', 15), add: await usual('add', 5) };
  } finally {
    await app.close();
  }
}

export default async function* measure() {
  const [few, many] = [await timeCalls(1), await timeCalls(100)];
  const rows = {
    add: 'an agent adds 200 nested cards to 10,000, against 100',
    findInSet: 'it finds a card in one collection',
    findCommon: 'it finds words that all cards of the library have',
    findRare: 'it finds that none has a word',
  };
  for (const [call, name] of Object.entries(rows) as [keyof typeof rows, string][])
    yield { name, value: many[call], baseline: few[call], unit: 'ms', aim: 2 };
}
