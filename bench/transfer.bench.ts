/*
 * Builds one long Claude session on disk and measures three works on it: parsing its lines as a
 * baseline, moving it to Codex, and reading one page of it. The transfer service runs with its
 * real adapters and stores inside a sandbox, while the lookup of shells and the lock are replaced
 * by simple functions. Each work runs once a round under `measured`, which gives its time and the
 * longest pause of the event loop.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { createRegistry, type KvDeps } from '../src/main/corvash/adapter/index.ts';
import { compatEntryOf, metaOf } from '../src/main/corvash/catalog/index.ts';
import { createClaudeAdapter } from '../src/main/corvash/claude/index.ts';
import { createCodexAdapter } from '../src/main/corvash/codex/index.ts';
import type { HistoryItem } from '../src/main/corvash/history/index.ts';
import { claudeConfigDir, writeClaudeSession } from '../src/main/corvash/transcript/index.ts';
import { createLineageStore, createTransfer, createTransferStore } from '../src/main/corvash/transfer/index.ts';
import { createSandbox } from '../tests/harness/index.ts';
import { median, middlePair, timed } from './measuring.ts';

/**
 * Supplies the text of the commands' results. Each turn takes 3,300 characters from its own
 * offset, up to 5,399 for the last, and `slice` gives less without an error where the text ends;
 * doubling it puts that off.
 */
const code = readFileSync(new URL('../src/main/corvash/turns/request.ts', import.meta.url), 'utf8').repeat(2);

/** A question, a command that prints some code, and an answer. */
const turn = (n: number): HistoryItem[] => [
  { kind: 'user', text: `第 ${n} 个问题：what does this part of the file do?` },
  { kind: 'call', id: `call${n}`, tool: 'Bash', shell: { command: `sed -n ${n},+80p src/request.ts` } },
  { kind: 'result', id: `call${n}`, text: code.slice(n, n + 3300) },
  { kind: 'assistant', text: 'It registers the request, and runs its turns one after another. '.repeat(8) },
];

export default async function* transferBench() {
  const box = createSandbox();
  const [root, env] = [box.path('project'), { HOME: box.home }];
  mkdirSync(root);
  // 2,100 turns of four items each make 8,400 items, numbered from 0.
  const items = Array.from({ length: 2100 }, (_, n) => turn(n)).flat();
  const { session, file, bytes } = await writeClaudeSession({ configDir: claudeConfigDir(env), root, items });
  const service = createTransfer({
    registry: createRegistry([createClaudeAdapter(metaOf('claude')!), createCodexAdapter(metaOf('codex')!)]),
    // Answers for any shell that it is there, in the version that the catalog names as tested for
    // transfers, so the result does not depend on what is installed.
    shell: async (id) => ({ id, name: id, state: 'ok', path: id, version: compatEntryOf(metaOf(id)!).transferTested }),
    envFor: () => env,
    base: {} as KvDeps,
    store: createTransferStore(box.path('ledger.json')),
    lineage: createLineageStore({ lineage: box.path('lineage.json') }),
    // Runs the operation at once without a lock, which is enough here because the works are
    // awaited one after another.
    exclusive: (_, operation) => operation(),
  });

  // Has to come before `paged`, which asks for the thread by the id `chat` alone and does not name
  // the session.
  service.handoff.note('chat', 'claude', session, root);

  // `parsed` passes empty lines through, such as the one after the last line break, since
  // `JSON.parse` would throw on them.
  const works = {
    parsed: () =>
      readFileSync(file, 'utf8')
        .split('\n')
        .map((line) => line && JSON.parse(line)),
    async moved() {
      // A new id each time, so that no round repeats the transfer of an earlier one.
      const request = { sid: randomUUID(), root, from: { shell: 'claude', session }, to: 'codex' };
      const result = await service.transfer(request);
      // A transfer that succeeds in another mode also counts as a failure, as its time would be
      // that of different work. The message is cut to 300 characters.
      if (!result.ok || result.mode !== 'session') throw new Error(JSON.stringify(result).slice(0, 300));
    },
    paged: () => service.threadRead('chat', { turn: 1000 }),
  };
  const rounds: Record<keyof typeof works, { time: number; stall: number }>[] = [];
  async function measured(work: () => unknown) {
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    const time = await timed(work);
    pauses.disable();
    // The histogram counts in nanoseconds: a maximum of 42,000,000 is a pause of 42 ms.
    return { time, stall: pauses.max / 1e6 };
  }
  // By turns, so that all meet the same load.
  for (let round = 0; round < 7; round++)
    rounds.push({
      parsed: await measured(works.parsed),
      moved: await measured(works.moved),
      paged: await measured(works.paged),
    });

  // Each time is paired with the parsing of the same round, so a slow spell of the machine weighs
  // on both sides of the comparison.
  const rowsOf = (name: string, work: 'moved' | 'paged') => [
    {
      name,
      ...middlePair(rounds.map((round) => [round[work].time, round.parsed.time])),
      aim: 3,
      unit: 'ms',
    },
    {
      name: "the event loop's longest pause meanwhile",
      value: median(rounds.map((round) => round[work].stall)),
      aim: 100,
      unit: 'ms',
    },
  ];
  const size = Math.round(bytes / 1e6);
  yield* rowsOf(`a session of ${size} MB from Claude Code to Codex, against parsing its lines`, 'moved');
  yield* rowsOf('one page of it for the model', 'paged');
  await box.remove();
}
