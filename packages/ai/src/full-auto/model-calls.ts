/*
 * Translates between the driver's neutral messages and the form the model library takes.
 * `neutralToPi` builds the context for a request; `piToReply` turns the answer into what the
 * driver is fed. The model's own content travels through both unchanged: it leaves as `native` and
 * is used again as it was when the driver sends it back.
 */
import type { Api, Context, Model, Tool } from '@earendil-works/pi-ai';
import type { Usage } from '@lumivane/core/channels';
import type { AutoModelRequest } from '@lumivane/core/music';
import {
  type AssistantMessage,
  type ImageBlock,
  type Message,
  type TextBlock,
  type ToolCall,
  textOf,
  toolCallsOf,
} from '../messages/index.ts';
import type { AutoModelReply } from './run.ts';

/**
 * The driver's messages carry no usage, yet the type demands it. The rebuilt messages all share
 * this object, so it must not be changed.
 */
const NO_USAGE: AssistantMessage['usage'] = {
  ...{ input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0 },
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
};

/**
 * Only an explicit `ok: false` counts. A string, null or an object without `ok` is a success.
 */
const isFailure = (result: unknown): boolean =>
  typeof result === 'object' && result !== null && 'ok' in result && result.ok === false;

/** A request of the engine's driver in the form in which models are asked. Clips go with the user's last message. */
export function neutralToPi(
  { system, messages, tools }: Pick<AutoModelRequest, 'system' | 'messages' | 'tools'>,
  { api, provider, id }: Pick<Model<Api>, 'api' | 'provider' | 'id'>,
  audio?: { label: TextBlock; blocks: ImageBlock[] },
  timestamp = Date.now(),
): Context {
  // Is -1 when there is no user message; no index matches that, and the clips are then left out.
  const lastUser = messages.findLastIndex(({ role }) => role === 'user');
  const converted = messages.flatMap((message, index): Message[] => {
    const { role, text = '', tool_calls: calls = [], native, results = [] } = message;
    switch (role) {
      case 'user': {
        const hears = audio && audio.blocks.length > 0 && index === lastUser;
        const content = hears ? [{ type: 'text' as const, text }, audio.label, ...audio.blocks] : text;
        return [{ role: 'user', content, timestamp }];
      }
      case 'model': {
        const rebuilt: AssistantMessage['content'] = [
          ...(text ? [{ type: 'text' as const, text }] : []),
          ...calls.map(({ id: call, name = '', args = {} }) => {
            return { type: 'toolCall' as const, id: call, name, arguments: args as ToolCall['arguments'] };
          }),
        ];
        // Native content wins over text and calls, and is passed on by reference. The rebuilt form
        // serves messages that have none.
        const content = Array.isArray(native) ? (native as AssistantMessage['content']) : rebuilt;
        // Depends on the neutral `tool_calls` alone, even when native content is used.
        const stopReason = calls.length > 0 ? 'toolUse' : 'stop';
        return [{ role: 'assistant', content, api, provider, model: id, usage: NO_USAGE, stopReason, timestamp }];
      }
      case 'tool':
        // One tool message yields one message per result, and none when `results` is empty.
        // `JSON.stringify` gives undefined for a missing result, hence the empty string.
        return results.map((each) => ({
          role: 'toolResult',
          toolCallId: each.id ?? '',
          toolName: each.name ?? '',
          content: [
            { type: 'text', text: typeof each.result === 'string' ? each.result : (JSON.stringify(each.result) ?? '') },
          ],
          isError: isFailure(each.result),
          timestamp,
        }));
      default:
        return [];
    }
  });
  const declared = (tools ?? []).map(({ name, description, parameters }) => ({ name, description, parameters }));
  return {
    systemPrompt: system,
    messages: converted,
    ...(declared.length > 0 && { tools: declared as unknown as Tool[] }),
  };
}

/** The model's answer as the driver takes it. Throws when there is none. */
export function piToReply(message: AssistantMessage, used: Usage | null | undefined): AutoModelReply {
  // A failed request arrives as an ordinary message, so it has to be turned into an exception here
  // for `runAuto` to end the run.
  if (message.stopReason === 'aborted') throw new Error('aborted');
  if (message.stopReason === 'error') throw new Error(message.errorMessage || 'model error');
  const { input = 0, cacheRead = 0, cacheWrite = 0, output = 0 } = message.usage ?? {};
  const read = input + cacheRead + cacheWrite;
  // `calls` and `audioSecs` are dropped because the run sets its own: one call per reply, and the
  // seconds of the clips sent.
  const { calls: _, audioSecs: __, ...tokens } = used ?? {};
  return {
    text: textOf(message, ''),
    toolCalls: toolCallsOf(message).map(({ id, name, arguments: args }) => ({ id, name, args: args ?? {} })),
    usage: { input_tokens: read, output_tokens: output, thought_tokens: 0, total_tokens: read + output },
    native: message.content,
    ...(used && { tokens: tokens as NonNullable<AutoModelReply['tokens']> }),
  };
}
