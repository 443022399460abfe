import type { BranchMessage } from '@lumivane/core/channels';
import { parseChatFile } from './file.ts';
import { settleMessages } from './settle.ts';
import { startedCall } from './tool-calls.ts';
import type { ChatMessage } from './types.ts';

// The branches of a Dudor conversation. Pi keeps each as it was shown last.

const ALONE = 'messages';

/** The messages alone, in the form of a chat file. */
export const encodeMessages = (messages: readonly ChatMessage[]): Uint8Array =>
  new TextEncoder().encode(JSON.stringify({ id: ALONE, messages }));

function parseMessages(bytes: Uint8Array): ChatMessage[] {
  const file = parseChatFile(bytes, ALONE);
  if (!file) throw new Error('These are no messages');
  return file.fields.messages;
}

const messagesOf = (branch: BranchMessage[]): ChatMessage[] =>
  branch.map((message) => ({
    ...message,
    tools: message.tools.map(({ id, name, args, status, at }) => ({ ...startedCall(id, name, args), status, at })),
  }));

/** Pi joins the texts of an answer in its own way, and knows a message as it was sent. */
function isSame(shown: ChatMessage | undefined, other: ChatMessage): boolean {
  if (shown?.role !== other.role) return false;
  if (shown.cp && other.cp) return shown.cp === other.cp;
  const [text, otherText] = [shown, other].map(({ sent, text }) => (sent ?? text).replace(/\s/g, ''));
  return text === otherText;
}

/** The messages of another branch. The first of them, as many as both have in `common`, keep their details. */
export function withBranch(
  messages: readonly ChatMessage[],
  branch: Uint8Array | BranchMessage[],
): { messages: ChatMessage[]; common: number } {
  const others = settleMessages(branch instanceof Uint8Array ? parseMessages(branch) : messagesOf(branch));
  const parting = others.findIndex((message, at) => !isSame(messages[at], message));
  const common = parting < 0 ? others.length : parting;
  return { messages: [...messages.slice(0, common), ...others.slice(common)], common };
}
