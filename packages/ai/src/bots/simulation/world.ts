import type { StreamFn } from '@earendil-works/pi-agent-core';
import { type AssistantMessage, createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import { type Message, textOf, toolCallsOf } from '../../messages/index.ts';
import { createMemoryDisk } from '../in-memory/index.ts';

/** What outlives a process: the disk, and whatever was done to the world. */
export function createWorld() {
  return {
    disk: createMemoryDisk(),
    time: Date.UTC(2026, 0, 5, 9),
    ids: 0,
    /** What was really done. */
    acts: [] as { step: number; callId: string }[],
    /** Calls that the gateway or the owner has allowed, each with its step. */
    permits: new Set<string>(),
    /** What models were told of their calls, each with its step. */
    claims: new Map<string, { step: number; text: string }>(),
    faults: [] as string[],
  };
}

export type World = ReturnType<typeof createWorld>;

const DONE = /sent|已经成功做完|^there|留成了草稿|没有同意|没有在期限内|主人取消|写不进执行记录|回答了|没有回答/m;
const UNSURE = /不确定/;

type StepState = 'todo' | 'waits' | 'look' | 'done';

function stateAfter(text: string): StepState {
  if (/还没有执行/.test(text)) return 'waits';
  if (UNSURE.test(text)) return 'look';
  return DONE.test(text) ? 'done' : 'todo';
}

/** Providers refuse a conversation in which a call has no result, or two. */
function checkResults(messages: readonly Message[], faults: string[]): void {
  let open = new Set<string>();
  for (const message of messages) {
    if (message.role === 'toolResult') {
      if (!open.delete(message.toolCallId)) faults.push(`a result without its call: ${message.toolCallId}`);
      continue;
    }
    if (open.size > 0) faults.push(`calls without results: ${[...open]}`);
    open = new Set(toolCallsOf(message).map(({ id }) => id));
  }
  if (open.size > 0) faults.push(`calls without results at the end: ${[...open]}`);
}

/** How things stand with each step that the owner has asked for, as far as the conversation tells. */
export function stepsOf(messages: readonly Message[], claims?: World['claims']): Map<number, StepState> {
  const steps = new Map<number, StepState>();
  const calls = new Map<string, number>();
  for (const message of messages) {
    for (const { id, arguments: args } of toolCallsOf(message)) calls.set(id, Number(args.step));
    const text = textOf(message);
    if (message.role === 'user') {
      for (const [, step] of text.matchAll(/do (\d+)/g)) if (!steps.has(Number(step))) steps.set(Number(step), 'todo');
      // The late result of a call that waited while others went on.
      const [, step, late] = /"step":(\d+)} 现在有了结果］\n([\s\S]*)/.exec(text) ?? [];
      if (late === undefined) continue;
      const waiting = Number(step);
      steps.set(waiting, stateAfter(late));
      if (UNSURE.test(late)) claims?.set(`late ${waiting}`, { step: waiting, text: late });
    }
    if (message.role !== 'toolResult') continue;
    const step = calls.get(message.toolCallId) ?? -1;
    steps.set(step, stateAfter(text));
    if (message.toolName !== 'look') claims?.set(`${message.toolCallId} ${step}`, { step, text });
  }
  return steps;
}

/** A model that does what was asked, reads what it is told, and looks before it does something again. */
export const simulatedModel =
  (world: World, answers: () => Promise<void>): StreamFn =>
  (model, { messages }) => {
    const events = createAssistantMessageEventStream();
    const conversation = messages.filter(({ role }) => role !== 'system') as Message[];
    checkResults(conversation, world.faults);
    const open = [...stepsOf(conversation, world.claims)].filter(([, state]) => state === 'todo' || state === 'look');
    const calls = open.slice(0, 2).map(([step, state], index) => ({
      type: 'toolCall' as const,
      // As some servers do, it counts the calls of each reply anew.
      id: `c${index}`,
      name: state === 'look' ? 'look' : step % 5 === 4 ? 'ask_owner' : 'send',
      arguments: { step },
    }));
    const message: AssistantMessage = {
      role: 'assistant',
      content: calls.length > 0 ? calls : [{ type: 'text', text: 'finished' }],
      api: model.api,
      provider: model.provider,
      model: model.id,
      usage: {
        input: 1,
        output: 1,
        cacheRead: 0,
        cacheWrite: 0,
        totalTokens: 2,
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
      },
      stopReason: calls.length > 0 ? 'toolUse' : 'stop',
      timestamp: Date.now(),
    };
    void answers().then(() => events.push({ type: 'done', reason: calls.length > 0 ? 'toolUse' : 'stop', message }));
    return events;
  };

/** The steps of which a model was told that they may have been done. */
export const doubtsOf = ({ claims }: World): number[] => [
  ...new Set([...claims.values()].flatMap(({ step, text }) => (UNSURE.test(text) ? step : []))),
];

/** What must hold of all that was done and said. */
export function judgeActs({ acts, claims }: World): string[] {
  const faults: string[] = [];
  const wasUnsure = (step: number) =>
    [...claims.values()].some((claim) => claim.step === step && UNSURE.test(claim.text));
  for (const { step } of acts)
    if (acts.filter((act) => act.step === step).length > 1 && !wasUnsure(step))
      faults.push(`step ${step} was done twice`);
  for (const [callId, { text }] of claims) {
    const acted = acts.some((act) => `${act.callId} ${act.step}` === callId);
    if (/sent|已经成功做完/.test(text) && !acted) faults.push(`told that ${callId} ran, which never did: ${text}`);
    if (/^没有(?:执行|发出)|^主人没有同意/m.test(text) && acted)
      faults.push(`told that ${callId} never ran, which did: ${text}`);
  }
  return [...new Set(faults)];
}
