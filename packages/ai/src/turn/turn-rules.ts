import type { Agent, AgentTurnContext, AgentTurnDecision, BeforeToolCallContext } from '@earendil-works/pi-agent-core';
import { mt } from '@lumivane/core/i18n';
import { type AssistantMessage, isInterrupted, textOf, toolCallsOf, userMessage } from '../messages/index.ts';

/** How the chat templates of various models open a tool call. */
const CALL_START =
  /<tool_call>|<function_calls?>|<(?=function=|invoke )|<[|｜]tool[_▁]calls?[_▁](?:section_)?begin[|｜]>|\[TOOL_CALLS\]|<\|python_tag\|>/g;
const CODE = /```[\s\S]*?(?:```|$)|`[^`\n]*`/g;
const WINDOW = 200;

function matcherFor(name: string): RegExp {
  const escaped = RegExp.escape(name);
  const lead =
    '(?:<｜tool▁call▁begin｜>|<\\|tool_call_begin\\|>)?(?:function<｜tool▁sep｜>|functions\\.|function=|invoke name=")?';
  return new RegExp(`^\\s*${lead}${escaped}(?!\\w)|["']name["']\\s*:\\s*["']${escaped}["']`);
}

/** The tool that a reply tried to call in its text. Code spans do not count: there the model only shows a call. */
export function leakedToolCall(text: string, toolNames: readonly string[]): string | undefined {
  const prose = text.replace(CODE, (code) => ' '.repeat(code.length));
  for (const start of prose.matchAll(CALL_START)) {
    const from = start.index + start[0].length;
    const window = prose.slice(from, from + WINDOW);
    const found = toolNames.map((name) => ({ name, at: window.search(matcherFor(name)) })).filter(({ at }) => at >= 0);
    if (found.length > 0) return found.sort((a, b) => a.at - b.at)[0].name;
  }
  return undefined;
}

function reminderFor(reply: AssistantMessage, toolNames: readonly string[]): [kind: string, text: string] | undefined {
  if (reply.stopReason === 'length')
    return [
      'length',
      mt(
        '（系统提醒）上一条回复到了长度上限，被截断了。请从断开的地方接着写，不要重复已经写过的内容。',
        '(System reminder) Your last reply was cut off at the length limit. Continue where it stopped, without repeating yourself.',
      ),
    ];
  const text = textOf(reply);
  if (!text.trim())
    return [
      'empty',
      mt(
        '（系统提醒）上一条回复是空的，用户什么也没看到。没做完就继续调用工具；做完了就把结果告诉用户。',
        '(System reminder) Your last reply was empty, so the user saw nothing. If work remains, go on with your tools; otherwise tell the user the result.',
      ),
    ];
  const tool = leakedToolCall(text, toolNames);
  if (!tool) return undefined;
  return [
    'leak',
    mt(
      `（系统提醒）你把对 ${tool} 的调用写进了正文，它没有执行。需要的话请用真正的工具调用再发一次。`,
      `(System reminder) You wrote a call of ${tool} as text, so it did not run. If you need it, send it again as a real tool call.`,
    ),
  ];
}

/** Replies in a row whose calls were cut. The second has had all the room that its model gives. */
const MAX_CUT = 3;

interface TurnRulePorts {
  agent(): Pick<Agent, 'steer' | 'state'>;
  /** The model can't get a call whole, and each further try would be paid for nothing. */
  givesUp?(): void;
  /** Whether an interjection waits. */
  pending(): boolean;
  tools?(): string[];
}

/** Keeps a turn healthy: one phone action for each reply, and one reminder for each way in which a reply can misfire. */
export function createTurnRules({ agent, pending, givesUp, tools }: TurnRulePorts) {
  const reminded = new Set<string>();
  let cutCalls = 0;
  const toolNames = tools ?? (() => agent().state.tools.map((tool) => tool.name));

  /** What the model is still to be told about its last reply. */
  function nextReminder(reply: AssistantMessage): [kind: string, text: string] | undefined {
    const { stopReason } = reply;
    if (isInterrupted(reply) || stopReason === 'error' || stopReason === 'aborted') return undefined;
    const reminder = toolCallsOf(reply).length > 0 || pending() ? undefined : reminderFor(reply, toolNames());
    return reminder && !reminded.has(reminder[0]) ? reminder : undefined;
  }

  /** The model is told to repeat a call that was cut, which leads to the same end where the call is too long. */
  function afterCutCall(): AgentTurnDecision | undefined {
    cutCalls++;
    if (pending() || cutCalls < MAX_CUT - 1) return undefined;
    if (cutCalls >= MAX_CUT) {
      givesUp?.();
      return { action: 'end' };
    }
    const text = mt(
      '（系统提醒）你的调用又到了长度上限，没有执行。它太长了，一次写不完：请分成几次较短的调用，例如先写文件的开头，再一段一段往后加。',
      '(System reminder) Your call was cut off at the length limit again and did not run. It is too long for one reply. Split it into several shorter calls: write the beginning of a file first, for example, then add to it piece by piece.',
    );
    agent().steer(userMessage(text, [], { nudge: 'length' }));
    return undefined;
  }

  return {
    /** The reply is a call in the wrong place, which the model is asked to make again. */
    withdraws: (reply: AssistantMessage): boolean => nextReminder(reply)?.[0] === 'leak',

    async beforeToolCall({ assistantMessage, toolCall }: Pick<BeforeToolCallContext, 'assistantMessage' | 'toolCall'>) {
      const phoneCalls = toolCallsOf(assistantMessage).filter((call) => call.name.startsWith('phone_'));
      if (!toolCall.name.startsWith('phone_') || phoneCalls.length < 2) return undefined;
      const isFirst = phoneCalls.includes(toolCall) ? toolCall === phoneCalls[0] : toolCall.id === phoneCalls[0].id;
      if (isFirst) return undefined;
      const reason = mt(
        '没有执行：一条回复里只做第一个手机操作（这一个是照旧界面想的）。先看第一个的结果，再决定下一步。',
        'Not executed: only the first phone action in a reply is carried out (this one was planned against the old screen). Look at the result of the first one, then decide the next step.',
      );
      return { block: true, reason };
    },

    finishTurn({
      message,
      toolResults,
    }: Pick<AgentTurnContext, 'message' | 'toolResults'>): AgentTurnDecision | undefined {
      if (isInterrupted(message)) return { action: 'continue' };
      if (message.stopReason === 'error' || message.stopReason === 'aborted') return undefined;
      if (toolResults.length > 0 || toolCallsOf(message).length > 0) {
        reminded.clear();
        if (message.stopReason === 'length') return afterCutCall();
        cutCalls = 0;
        return undefined;
      }
      const reminder = nextReminder(message);
      if (!reminder) return undefined;
      const [nudge, text] = reminder;
      reminded.add(nudge);
      agent().steer(userMessage(text, [], { nudge }));
      return { action: 'continue' };
    },

    reset(): void {
      reminded.clear();
      cutCalls = 0;
    },
  };
}
