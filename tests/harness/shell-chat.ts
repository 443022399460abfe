// A chat on an adapter and its real shell, with the real guards and the fake model, but without the application.
import { execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type CardAnswer, createPermGuard, NO_RULES } from '@lumivane/ai/guard';
import type { KvEvent, PermMode, PermRules, ShellInfo } from '@lumivane/core/channels';
import { type TestContext, vi } from 'vitest';
import { AGY_SPEC, createAcpAdapter, createAcpMemory } from '../../src/main/corvash/acp/index.ts';
import type {
  Ask,
  GateCard,
  KvDeps,
  ShellAdapter,
  TurnCtl,
  TurnRequest,
} from '../../src/main/corvash/adapter/index.ts';
import { metaOf } from '../../src/main/corvash/catalog/index.ts';
import { createClaudeAdapter } from '../../src/main/corvash/claude/index.ts';
import { createCodexAdapter } from '../../src/main/corvash/codex/index.ts';
import { denyGuard, planGate } from '../../src/main/corvash/guards/index.ts';
import { disk } from '../../src/main/guard/config/disk.ts';
import { acpAgent, acpAgentPath, acpDoes } from './acp-agent.ts';
import { createEnvironment, type Environment } from './environment.ts';
import { type FakeModel, type Reply, startFakeModel } from './fake-model.ts';
import { connectCodex } from './fake-responses.ts';
import { folderWith } from './folder.ts';
import { needShells, realShells } from './shells.ts';

/** All that the common cases need to know of a shell. */
export interface ShellUnderTest {
  info: ShellInfo;
  createAdapter(): ShellAdapter;
  /** Points the shell at the model: by files in its home, or by the variables that it gives. */
  connect(model: FakeModel, home: string, test: TestContext): Environment;
  /** It is played by the stand-in of the Agent Client Protocol, which has no branches, output, or reason for a denial. */
  isAcp?: boolean;
  /** The replies with which its model runs a command, and writes a new file. */
  run(command: string): Reply;
  write(path: string, content: string): Reply;
}

export const claudeCode: ShellUnderTest = {
  info: { id: 'claude', name: 'Claude Code', state: 'ok', path: realShells.claude, version: '2.1.330' },
  createAdapter: () => createClaudeAdapter(metaOf('claude')!),
  connect: (model) => model.claudeEnv,
  run: (command) => ({ tools: [{ name: 'Bash', args: { command } }] }),
  write: (file_path, content) => ({ tools: [{ name: 'Write', args: { file_path, content } }] }),
};

export const codex: ShellUnderTest = {
  info: { id: 'codex', name: 'Codex', state: 'ok', path: realShells.codex, version: '0.171.0' },
  createAdapter: () => createCodexAdapter(metaOf('codex')!),
  connect(model, home) {
    connectCodex(model, home);
    return {};
  },
  run: (cmd) => ({ tools: [{ name: 'exec_command', args: { cmd, yield_time_ms: 30_000 } }] }),
  write: (path, content) => codexPatch(`*** Add File: ${path}`, content.trimEnd().replace(/^/gm, '+')),
};

export const codexPatch = (...lines: string[]): Reply => ({
  tools: [{ name: 'apply_patch', args: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n') }],
});

export const acpShell = (spec = AGY_SPEC): ShellUnderTest => ({
  info: { id: spec.id, name: spec.dialect.name, state: 'ok', path: acpAgentPath(), extra: { flags: ['--sandbox'] } },
  isAcp: true,
  createAdapter: () => createAcpAdapter(metaOf(spec.id)!, spec, createAcpMemory(join(folderWith(), 'acp-models.json'))),
  connect: (model, _home, test) => acpAgent(test, model).env,
  run: acpDoes.run,
  write: acpDoes.write,
});

interface ChatOptions {
  level?: PermMode;
  rules?: Partial<PermRules>;
  env?: Environment;
  /** Below `home/` and `project/`. */
  files?: Record<string, string>;
}

type EventOf<Type> = KvEvent & { type: Type };

/** Waits as long as a busy machine may need. */
export const until = <T>(condition: () => T | Promise<T>) => vi.waitUntil(condition, { timeout: 40_000, interval: 50 });

/** Takes the next of the answers; without one the card waits until it is withdrawn. */
function answering<Card, Answer>(withdrawn: Answer) {
  const cards = { shown: [] as Card[], answers: [] as Answer[], open: 0 };
  async function show(_sid: string, card: Card, signal?: AbortSignal): Promise<Answer> {
    cards.shown.push(card);
    if (cards.answers.length > 0) return cards.answers.shift() as Answer;
    cards.open++;
    if (!signal?.aborted) await new Promise((resolve) => signal?.addEventListener('abort', resolve));
    cards.open--;
    return withdrawn;
  }
  return Object.assign(cards, { show });
}

export type ShellChat = Awaited<ReturnType<typeof openShellChat>>;

export async function openShellChat(test: TestContext, shell: ShellUnderTest, options: ChatOptions = {}) {
  const offline = Object.values(realShells).includes(shell.info.path!) ? needShells(test) : {};
  const folder = folderWith(options.files);
  const [home, root] = [join(folder, 'home'), join(folder, 'project')];
  mkdirSync(root, { recursive: true });
  const model = await startFakeModel();
  const adapter = shell.createAdapter();
  const approvals = answering<GateCard, CardAnswer>('deny');
  const questions = answering<Ask, string | null>(null);
  const state = { level: options.level ?? 'manual', session: '', blocks: false };
  const guard = createPermGuard({
    perm: () => ({ mode: state.level, root }),
    ...{ home, windows: false, disk },
    rules: () => ({ ...NO_RULES, ...options.rules }),
    addRule() {},
    ask: approvals.show,
    complete: async () => '',
    log() {},
  });
  const deps: KvDeps = {
    check: guard.check,
    ruled: guard.ruled,
    disk,
    ask: questions.show,
    getPerm: () => state.level,
    setPerm: (_sid, level) => void Object.assign(state, { level }),
    privacyBlock: () => state.blocks,
    log() {},
    tmp: join(folder, 'hub'),
    isPackaged: false,
    env: { ...createEnvironment(folder), ...offline, ...shell.connect(model, home, test), ...options.env },
    version: '1.0.0',
  };
  const target = () => ({ sid: folder, root, session: state.session, info: shell.info });

  /** Starts a turn on the chat's session. */
  function send(text: string, request: Partial<TurnRequest> = {}) {
    const events: KvEvent[] = [];
    const ctl: TurnCtl = {};
    function hear(event: KvEvent): void {
      events.push(event);
      if (event.type === 'harness_session') state.session = event.id;
    }
    const ports = { ...deps, check: denyGuard(planGate(deps, root), hear, deps.privacyBlock) };
    const ended = adapter.runTurn(ports, { ...target(), text, cfg: {}, trust: 'trusted', ...request }, ctl, hear);
    test.onTestFinished(async () => {
      ctl.abort?.();
      await ended;
    });
    const of = <Type extends KvEvent['type']>(wanted: Type) =>
      events.filter((event): event is EventOf<Type> => event.type === wanted);
    const said = () => of('delta').reduce((all, piece) => all + piece.text, '');
    return { events, ctl, ended, of, said };
  }

  /** Those that live with this chat's home, whoever their parent is by now. */
  async function processes(): Promise<{ pid: number; command: string }[]> {
    const { stdout: table } = await promisify(execFile)('ps', ['axeww', '-o', 'pid=,command='], { maxBuffer: 2 ** 26 });
    return table
      .split('\n')
      .filter((row) => row.includes(` HOME=${home}`))
      .map((row) => ({ pid: Number.parseInt(row, 10), command: row.replace(/^ *\d+ +| [A-Za-z_]+=.*/g, '') }));
  }

  test.onTestFinished(async () => {
    await adapter.stopAll?.();
    await model.close();
    for (const { pid } of await processes()) process.kill(pid, 'SIGKILL');
  }, 60_000);

  return {
    ...{ adapter, deps, model, home, root, state, approvals, questions, target, send, processes },
    /** Runs a turn to its end. */
    async turn(text: string, request?: Partial<TurnRequest>) {
      const turn = send(text, request);
      return { ...turn, result: await turn.ended };
    },
    processesGone: () => until(async () => (await processes()).length === 0),
    /** Waits for the process with exactly this command line. */
    started: (command: string) => until(async () => (await processes()).find((each) => each.command === command)),
  };
}
