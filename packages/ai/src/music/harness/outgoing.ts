import type { Message } from '../../messages/index.ts';

/** The messages of one request. What is replaced or added here never reaches the conversation. */
export class Outgoing {
  readonly messages: Message[];
  /** By each new message, the one that it stands for; null for one that was added. */
  readonly changed = new Map<Message, Message | null>();

  constructor(given: readonly Message[]) {
    this.messages = [...given];
  }

  replace(at: number, message: Message): void {
    const present = this.messages[at]!;
    const original = this.changed.has(present) ? this.changed.get(present)! : present;
    this.changed.delete(present);
    this.changed.set(message, original);
    this.messages[at] = message;
  }

  append(message: Message): void {
    this.changed.set(message, null);
    this.messages.push(message);
  }
}
