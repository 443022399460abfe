/*
 * Breaks a conversation and the rest of its request down into sizes for display. describeContext
 * takes the system text apart from the history, turns each remaining message into at most one item
 * through itemsOf, partsOf and partsOfBlock, and sizes the tool declarations with declTokens.
 * These sizes are estimates from roughTokens and IMAGE_TOKENS. The counts recorded on an assistant
 * message are kept apart from them, in `usage`, and come from lastUsage.
 */
import type { ContextBreakdown, ContextItem, ContextPart } from '@lumivane/core/channels';
import { type Block, blocksOf, IMAGE_TOKENS, type Message, roughTokens, textOf } from '../messages/index.ts';

/** A tool as the model is told of it. */
export interface Decl {
  name: string;
  description: string;
  /** A JSON Schema. */
  parameters: object;
}

export const declTokens = ({ name, description, parameters }: Decl): number =>
  roughTokens(JSON.stringify({ name, description, parameters }));

/**
 * Two spellings of a tool result share one role. A message whose role is missing here yields no
 * item and so adds nothing to the estimate.
 */
const roles = new Map<string, ContextItem['role']>([
  ['system', 'system'],
  ['user', 'user'],
  ['assistant', 'assistant'],
  ['tool', 'tool'],
  ['toolResult', 'tool'],
]);

const sum = (sizes: { tokens: number }[]) => sizes.reduce((total, { tokens }) => total + tokens, 0);

function partsOfBlock(block: Block, textKind: 'text' | 'result'): ContextPart[] {
  switch (block.type) {
    case 'text':
      return block.text ? [{ kind: textKind, text: block.text }] : [];
    case 'thinking':
      return block.thinking ? [{ kind: 'thinking', text: block.thinking }] : [];
    case 'toolCall':
      return [{ kind: 'call', name: block.name, text: JSON.stringify(block.arguments ?? {}, null, 2) }];
    case 'image':
      return [{ kind: 'image', text: '' }];
    default:
      return [];
  }
}

function partsOf(message: Message): ContextPart[] {
  // Reached only by system messages further down the history, because describeContext slices a
  // leading one off.
  if (message.role === 'system') return partsOfBlock({ type: 'text', text: textOf(message) }, 'text');
  if (message.role !== 'toolResult') return blocksOf(message).flatMap((block) => partsOfBlock(block, 'text'));
  const parts = blocksOf(message).flatMap((block) => partsOfBlock(block, 'result'));
  // A result without content still needs one part, since the tool's name and the error mark are
  // carried by parts.
  if (parts.length === 0) parts.push({ kind: 'result', text: '' });
  return parts.map((part) => ({ ...part, name: message.toolName, ...(message.isError && { error: true }) }));
}

function itemsOf(message: Message): ContextItem[] {
  const role = roles.get(message.role);
  const parts = role ? partsOf(message) : [];
  if (!role || parts.length === 0) return [];
  // A call is sized by its indented arguments alone; its name is not counted. A picture has no
  // text, so it takes a fixed size instead.
  const tokens = parts.reduce(
    (total, { kind, text }) => total + (kind === 'image' ? IMAGE_TOKENS : roughTokens(text)),
    0,
  );
  return [{ role, parts, tokens }];
}

function lastUsage(messages: readonly Message[]): ContextBreakdown['usage'] {
  for (const message of messages.toReversed()) {
    if (message.role !== 'assistant' || !message.usage) continue;
    const { input, output, cacheRead, cacheWrite } = message.usage;
    // A record of zeros says nothing about the context, so the search goes on to earlier replies.
    // `cacheWrite` alone does not stop it either.
    if (input || output || cacheRead) return { input, output, cacheRead, cacheWrite };
  }
  return undefined;
}

interface NextRequest {
  messages: readonly Message[];
  /** Without it, the text of a leading system message. */
  systemPrompt?: string;
  tools: readonly (Decl & { label?: string })[];
  model?: ContextBreakdown['model'];
  thinking?: string;
  live: boolean;
}

/** What the context panel shows. */
export function describeContext({
  messages,
  systemPrompt,
  tools,
  model,
  thinking,
  live,
}: NextRequest): ContextBreakdown {
  const head = messages[0]?.role === 'system' ? messages[0] : undefined;
  const text = systemPrompt ?? (head ? textOf(head) : '');
  const system = { text, tokens: roughTokens(text) };
  // The leading system message is left out even when `systemPrompt` replaces its text; otherwise
  // it would be counted a second time among the messages.
  const items = messages.slice(head ? 1 : 0).flatMap(itemsOf);
  const declared = tools.map((tool) => ({
    name: tool.name,
    description: tool.description,
    tokens: declTokens(tool),
    ...(tool.name.startsWith('mcp__') && tool.label && { label: tool.label }),
  }));
  const sizes = { system: system.tokens, tools: sum(declared), messages: sum(items) };
  return {
    live,
    model: model && { provider: model.provider, id: model.id, name: model.name, contextWindow: model.contextWindow },
    thinking,
    system,
    tools: declared,
    items,
    estimate: { ...sizes, total: sizes.system + sizes.tools + sizes.messages },
    usage: lastUsage(messages),
  };
}
