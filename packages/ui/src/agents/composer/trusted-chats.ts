import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';

/** The chats in which a card was answered with "Allow everything in this chat". The main process keeps them. */
const useTrustedChats = create<readonly string[]>(() => []);

const agentOf = () => useAppStore.getState().platform?.agent;

let following = false;

function follow(): void {
  const agent = agentOf();
  if (following || !agent) return;
  following = true;
  const take = (sids: readonly string[]) => useTrustedChats.setState(sids, true);
  agent.onTrust(take);
  agent.trusted().then(take, console.warn);
}

/** Whether all that the chat's agent wants to do is allowed, whatever its permission level. */
export function useTrust(key: string): boolean {
  follow();
  return useTrustedChats((sids) => sids.includes(key));
}

/** Also ends what a card has allowed for the whole chat without allowing everything. */
export const endTrust = (key: string): void => void agentOf()?.trusted(key).catch(console.warn);
