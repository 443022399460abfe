import type { Agent, AgentContext, AgentTool, PrepareRequest } from '@earendil-works/pi-agent-core';
import type { Message } from '../messages/index.ts';

/** What the conversation says of the tools; a changed prompt changes nothing of that. */
const declared = (messages: readonly Message[]): unknown[] =>
  messages.flatMap((message) => (message.role === 'system' ? [message.toolsAdded, message.toolsRemoved] : []));

const shown = ({ name, description, parameters, constrainedSampling }: AgentTool): string =>
  JSON.stringify([name, description, parameters, constrainedSampling]);

const isSameTool = (one: AgentTool, other: AgentTool | undefined): boolean =>
  one === other || (one.name === other?.name && shown(one) === shown(other));

/**
 * Twice before a run's first request and once before each other, the agent library compares all tools with what the
 * conversation declares, in ten passes through their JSON. Where neither has changed since the last time, it gets an empty
 * context to compare, and the whole one for the request.
 */
export function createToolComparison() {
  let compared: { tools: readonly AgentTool[]; declared: readonly unknown[] } | undefined;
  let spared: AgentContext | undefined;

  /** An empty context to go on with; nothing when the library must compare. */
  function spare(context: AgentContext): AgentContext | undefined {
    const { tools = [], messages } = context;
    const said = declared(messages);
    const isSame =
      compared?.tools.length === tools.length &&
      compared.declared.length === said.length &&
      compared.declared.every((one, at) => one === said[at]) &&
      tools.every((tool, at) => isSameTool(tool, compared?.tools[at]));
    if (!isSame || tools.length === 0) return undefined;
    compared = { tools, declared: said };
    spared = context;
    return { ...context, messages: [], tools: [] };
  }

  return {
    spare,

    /** A new agent has declared its tools itself. */
    made({ state }: Agent): void {
      compared = { tools: [...state.tools], declared: declared(state.messages) };
    },

    /** Starts a run, which takes the agent's state over at once. One that `goesOn` needs the last message for that. */
    start({ state }: Agent, run: () => Promise<void>, goesOn = false): Promise<void> {
      const { messages, tools, isStreaming } = state;
      const end = goesOn ? messages.length - 1 : messages.length;
      const before = messages.slice(0, end);
      const empty = isStreaming ? undefined : spare({ messages: before, tools });
      if (!empty) return run();
      Object.assign(state, { ...empty, messages: messages.slice(end) });
      try {
        return run();
      } finally {
        Object.assign(state, { tools, messages: [...before, ...state.messages] });
      }
    },

    /** Gives the hook before each request the whole context, with what was said since. */
    before:
      (prepare: PrepareRequest): PrepareRequest =>
      async (request, signal) => {
        const { messages, tools = [] } = request.context;
        const whole = tools.length === 0 ? spared : undefined;
        spared = undefined;
        if (!whole) {
          compared = { tools: [...tools], declared: declared(messages) };
          return (await prepare(request, signal)) ?? undefined;
        }
        const context = { ...whole, messages: [...whole.messages, ...messages] };
        return { context, ...(await prepare({ ...request, context }, signal)) };
      },
  };
}
