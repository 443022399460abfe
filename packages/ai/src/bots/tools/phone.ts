import type { AgentTool } from '@earendil-works/pi-agent-core';
import { createPhoneRunner, type PhoneFacts, type PhoneNative, type PhoneRunner } from '../../phone/index.ts';
import type { ConnectedPhone } from '../ports/index.ts';

/** They need somebody at hand, or a model of their own. */
const NOT_FOR_BOTS = ['phone_hand_over', 'phone_look'];

const runners = new WeakMap<PhoneNative, PhoneRunner>();
/** By conversation, what gives the background screen back. */
const endings = new Map<string, () => void>();

export interface BotPhoneTools {
  tools: AgentTool[];
  /** By which the gateway judges a call. */
  facts: PhoneFacts;
  end(): void;
}

/** The phone's tools for one conversation of a bot. The gateway has approved each call before it comes here. */
export function botPhoneTools({ native, name, device }: ConnectedPhone, key: string): BotPhoneTools {
  const runner = runners.get(native) ?? createPhoneRunner(native, { remote: true });
  runners.set(native, runner);
  runner.newTurn(key);
  const tools = runner.tools({
    sid: key,
    bot: true,
    denied() {},
    bypass: () => true,
    level: () => 'none',
    canSee: () => true,
    ask: async () => 'allow',
    choose: async () => null,
  });
  const end = () => runner.end(key);
  endings.set(key, end);
  return {
    tools: tools.filter((tool) => !NOT_FOR_BOTS.includes(tool.name)),
    facts: { name, ...(device && { device }), snap: (gen) => runner.snapshot(key, gen), appName: runner.appName },
    end,
  };
}

/** The conversation's run is over. */
export function endBotPhone(key: string): void {
  endings.get(key)?.();
  endings.delete(key);
}
