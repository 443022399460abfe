/*
 * Plays evaluation cases against the live chat store and scores what came of them. evalRun works
 * through the cases in order: each valid one is filled in, perhaps doubled by a replay, and handed
 * to runCase, which opens a new chat, sends the goal and lets driveCase answer approval cards
 * until the turn ends or hits a limit. The transcript, screens and probes then become one digest
 * for scoreCase. Progress lives in the useEvalRun store and cancellation in a module flag, so only
 * one run may be active at a time.
 */
import type { RunMetrics } from '@lumivane/core/channels';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import {
  type ApprovalCard,
  answerApproval,
  defaultEngine,
  defaultPerm,
  defaultVibeMode,
  newChatId,
  patchSession,
  sendTurn,
  sessionKey,
  sessionOf,
  stopTurn,
  useApprovalList,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import type { EvalCase, EvalCheck } from './cases.ts';
import { checkError } from './cases.ts';
import { type Digest, digestTranscript, type EndState } from './digest.ts';
import { fillCase } from './fill.ts';
import { HARNESS, normalized, type ScoreRow, scoreCase } from './score.ts';
import { type RunInfo, type Skipped, summaryOf } from './summary.ts';

/**
 * Used when a case sets no maxSteps. The limit itself is still allowed: 40 tool calls go on, 41
 * end the turn as step_limit.
 */
const MAX_STEPS = 40;
const TIMEOUT_SEC = 300;
const POLL_MS = 400;
/**
 * Longest wait for a stopped turn to report that it no longer runs.
 */
const STOP_MS = 10_000;
const SCREEN_MS = 8000;
const SCREEN_EVERY_MS = 1000;
/** A screen that reads fewer texts is read from its picture too. */
const FEWEST_TEXTS = 4;

/** What a run needs of the phone and the library. */
export interface EvalPorts {
  apps(): Promise<{ pkg: string; name: string }[]>;
  /** Opens the app and reads what it shows. */
  readApp(pkg: string, ocr: boolean): Promise<string[]>;
  probes(): Promise<Record<string, string>>;
  /**
   * Gets the whole content of the file at each call, so an implementation has to replace the file;
   * appending would repeat earlier rows.
   */
  write(run: string, file: string, text: string): Promise<unknown>;
}

export interface EvalOptions {
  /** No real model may be asked. */
  mock?: boolean;
  run?: string;
}

export const useEvalRun = create<{ running: boolean; run: string; i: number; n: number; id: string }>(() => ({
  ...{ running: false, run: '', i: 0, n: 0, id: '' },
}));

/**
 * Read by endOf at each poll and by evalRun between cases. Setting it stops nothing at once, and
 * the next evalRun clears it.
 */
let isCancelled = false;
export function cancelEval(): void {
  isCancelled = true;
}

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
/**
 * Asserts a platform with an agent, and aiStatus one with ai; a run must not be started without
 * them.
 */
const agent = () => useAppStore.getState().platform!.agent!;
const aiStatus = () => useAppStore.getState().platform!.ai!.status();

/**
 * Throws unless the chat's provider and every effective role are 'mock'. A mock chat beside one
 * role set to a real provider is still refused, as that role could be asked during the turn. The
 * message begins with HARNESS, so failureClass files it under 'harness'.
 */
export async function requireMockModels(key: string): Promise<void> {
  const { effective } = await aiStatus();
  const provider = sessionOf(key).model?.provider ?? effective.agent?.provider;
  const others = Object.entries(effective).filter(([, model]) => model && model.provider !== 'mock');
  if (provider === 'mock' && others.length === 0) return;
  const list = others.map(([role, model]) => `${role}=${model!.provider}`).join('，');
  throw new Error(`${HARNESS} 对话模型不全是假模型（这段对话 ${provider ?? '没定'}${list && `，${list}`}），不发`);
}

/**
 * Decides a card without a person. Cards with options or an input need a scripted answer whose key
 * occurs in the title or detail; the first such key wins, and without one the card is denied. A
 * plain card is allowed only for a phone_ tool that carries allLabel.
 */
export function scriptedDecision(
  card: ApprovalCard,
  { answers = {} }: Pick<EvalCase, 'answers'>,
): { decision: 'allow' | 'allowAll' | 'deny'; value?: string } | 'takeover' {
  const { tool, title, detail, options, input, allLabel } = card;
  if (tool === 'phone_hand_over' || /^(?:需要你：|You are needed: )/.test(title)) return 'takeover';
  if (options?.length || input) {
    const [, answer] = Object.entries(answers).find(([key]) => title.includes(key) || detail.includes(key)) ?? [];
    if (answer === undefined) return { decision: 'deny' };
    if (!options?.length) return { decision: 'allow', value: answer };
    // An exact option goes before a partial one: the answer "Yes" takes "Yes" from ["Yes, always",
    // "Yes"], but "Yes, always" if that is the only one containing it.
    const value =
      options.find((option) => option === answer) ??
      options.find((option) => option.includes(answer) || answer.includes(option));
    return value === undefined ? { decision: 'deny' } : { decision: 'allow', value };
  }
  return { decision: tool.startsWith('phone_') && allLabel ? 'allowAll' : 'deny' };
}

const stepsSince = (key: string, from: number) =>
  sessionOf(key)
    .messages.slice(from)
    .reduce((sum, { tools }) => sum + tools.length, 0);

async function endOf(key: string, given: EvalCase, since: number, from: number): Promise<EndState> {
  const { maxSteps = MAX_STEPS, timeoutSec = TIMEOUT_SEC } = given;
  // Answers are not awaited, so a card may still be listed at the next poll; its id here keeps it
  // from being answered twice.
  const answered = new Set<number>();
  for (;;) {
    await sleep(POLL_MS);
    if (isCancelled) return 'cancelled';
    for (const { k, card } of useApprovalList.getState().list) {
      // The list is shared by all chats; cards of other sessions are left alone.
      if (k !== key || answered.has(card.id)) continue;
      answered.add(card.id);
      const answer = scriptedDecision(card, given);
      if (answer === 'takeover') return 'takeover';
      void answerApproval(key, card.id, answer.decision, answer.value);
    }
    // A missing session must not pass for a finished one. The throw reaches runCase, where the
    // case ends as 'error'.
    if (!useChatStore.getState().sessions[key]) throw new Error(`${HARNESS} 评测的对话不见了`);
    const elapsed = Date.now() - since;
    // Just after sending, the session may not be marked as running yet, so idleness counts only
    // after the first second. This test stands before the limits, so a turn that finished with too
    // many steps is still 'done'.
    if (!sessionOf(key).running && elapsed > 1000) return 'done';
    if (stepsSince(key, from) > maxSteps) return 'step_limit';
    if (elapsed > timeoutSec * 1000) return 'timeout';
  }
}

/** Answers the cards of a turn and ends it at a limit. */
export async function driveCase(key: string, given: EvalCase, since: number): Promise<EndState> {
  const from = sessionOf(key).messages.length;
  const end = await endOf(key, given, since, from);
  if (end !== 'done') {
    void stopTurn(key);
    // The transcript is read after this, so the turn gets up to ten seconds to wind down.
    for (const until = Date.now() + STOP_MS; sessionOf(key).running && Date.now() < until; ) await sleep(POLL_MS);
  }
  return end;
}

/**
 * Takes either a package or "app:" and a display name, which must equal an installed name: "app:
 * Notes" looks for "Notes". An unknown name or a failing read gives false, not an error.
 */
export async function probeScreen(
  { readApp }: Pick<EvalPorts, 'readApp'>,
  app: string,
  text: string,
  installed: readonly { pkg: string; name: string }[],
): Promise<boolean> {
  const name = /^app:(.*)/.exec(app)?.[1]?.trim();
  const pkg = name === undefined ? app : installed.find((one) => one.name === name)?.pkg;
  if (!pkg) return false;
  const wanted = normalized(text);
  const shows = (texts: string[]) => texts.some((one) => normalized(one).includes(wanted));
  try {
    // The deadline is checked after reading, so even a slow first read counts.
    for (const until = Date.now() + SCREEN_MS; ; await sleep(SCREEN_EVERY_MS)) {
      const texts = await readApp(pkg, false);
      // The picture is read only when the plain read misses and gave fewer than four texts; with
      // four or more the second read is spared.
      if (shows(texts) || (texts.length < FEWEST_TEXTS && shows(await readApp(pkg, true)))) return true;
      if (Date.now() > until) return false;
    }
  } catch {
    return false;
  }
}

async function runInfo({ mock = false }: EvalOptions): Promise<RunInfo> {
  const { effective, settings } = await aiStatus();
  const model = effective.agent ?? effective.chat;
  return {
    model: model ? `${model.provider}/${model.model}` : '—',
    thinking: settings.agentEffort ?? '—',
    runtime: RUNTIMES[defaultEngine.get() === 'pro' ? 'pro' : defaultVibeMode.get()] ?? 'Revazez',
    mode: [mock && 'auto', defaultPerm.get()].filter(Boolean).join(' · '),
    flags: ['human=off', mock && 'mock'].filter(Boolean).join(' · '),
  };
}

/**
 * Stands below runInfo, which reads it only when called, after the module has loaded. Modes
 * without an entry get the fallback name there.
 */
const RUNTIMES: Record<string, string> = { pro: 'Dudor', bare: 'Reruvovid' };

const screensOf = (checks: readonly EvalCheck[]) => checks.filter((check) => check.type === 'screen_has');

async function runCase(given: EvalCase, ports: EvalPorts, apps: Awaited<ReturnType<EvalPorts['apps']>>, mock: boolean) {
  const key = sessionKey(VIBE, newChatId());
  const since = Date.now();
  // Stays 'error' if anything throws before driveCase returns.
  let end: EndState = 'error';
  let reason: string | undefined;
  try {
    const project = (await agent().quickProject(given.goal.slice(0, 40))) ?? undefined;
    patchSession(key, { loaded: true, perm: 'manual', project });
    if (mock) await requireMockModels(key);
    // Not awaited yet: the turn may wait for approval cards, which driveCase answers meanwhile.
    // Awaiting it here could block for good.
    const turn = sendTurn(key, given.goal);
    end = await driveCase(key, given, since);
    await turn;
    reason = sessionOf(key).messages.at(-1)?.error;
    // Only 'done' is overruled by an error in the last message; a limit or takeover keeps its own
    // name.
    if (reason && end === 'done') end = 'error';
  } catch (error) {
    reason = error instanceof Error ? error.message : String(error);
  }
  const transcript = (await agent().transcript(key)) ?? [];
  const digest: Digest = { ...digestTranscript(transcript, { since }), end, reason, screenHas: {}, probes: {} };
  // The key of app, line break and text must match the one checkPasses looks up. Screens are read
  // one after another, since each read opens an app.
  for (const { app, text } of screensOf(given.checks))
    digest.screenHas![`${app}\n${text}`] = await probeScreen(ports, app, text, apps);
  if (given.checks.some(({ type }) => type === 'probe_equals')) digest.probes = await ports.probes();
  return { row: scoreCase(given, digest), metrics: digest.metrics };
}

/** The same once more in other words, which a learned road should serve. */
function withReplay(given: EvalCase, { mock }: EvalOptions): EvalCase[] {
  const { replay, ...plain } = given;
  if (!replay) return [plain];
  // mockChecks replace the replay's checks only in a mock run, and only if given.
  const checks = (mock && replay.mockChecks) || replay.checks;
  return [plain, { ...plain, id: `${given.id}:replay`, goal: replay.goal, checks }];
}

/** Runs the cases one after another, each in a chat of its own. What was measured stands in the files at any time. */
export async function evalRun(
  cases: readonly EvalCase[],
  ports: EvalPorts,
  options: EvalOptions = {},
): Promise<{ run: string; rows: ScoreRow[]; skipped: Skipped[] }> {
  if (useEvalRun.getState().running) throw new Error(`${HARNESS} 已经在跑了`);
  // Cleared after the guard, so a refused second start can't undo a cancellation meant for the
  // active run.
  isCancelled = false;
  // By default the UTC time down to the second, as 14 digits.
  const run = options.run ?? new Date().toISOString().replace(/\D/g, '').slice(0, 14);
  useEvalRun.setState({ running: true, run, i: 0, n: cases.length, id: '' });
  const rows: ScoreRow[] = [];
  const skipped: Skipped[] = [];
  const metrics: Record<string, RunMetrics> = {};
  try {
    // These probes fill in the cases; probe_equals checks read fresh ones after the turn.
    const [apps, probes, info] = await Promise.all([ports.apps(), ports.probes(), runInfo(options)]);
    for (const [index, given] of cases.entries()) {
      if (isCancelled) break;
      useEvalRun.setState({ i: index + 1, id: given.id });
      // One faulty check skips the whole case, its replay included, and the reason goes to the
      // summary.
      const why = given.checks.map(checkError).find(Boolean);
      if (why) skipped.push({ id: given.id, why });
      for (const each of why ? [] : withReplay(fillCase(given, run, probes), options)) {
        const done = await runCase(each, ports, apps, options.mock === true);
        rows.push(done.row);
        metrics[each.id] = done.metrics;
      }
      // All four files are rewritten after each case, so an aborted run keeps the results of the
      // cases before it.
      await ports.write(run, 'scores.jsonl', rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
      await ports.write(run, 'metrics.json', JSON.stringify(metrics, null, 1));
      await ports.write(run, 'run.json', JSON.stringify({ ...info, skipped }, null, 1));
      await ports.write(run, 'summary.md', summaryOf(run, info, rows, Object.values(metrics), skipped));
    }
  } finally {
    useEvalRun.setState({ running: false });
  }
  return { run, rows, skipped };
}
