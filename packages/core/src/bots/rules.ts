import type { BotId } from './files.ts';

/** Every key that is present must hold; within a key one value is enough. */
export interface RuleMatch {
  triggers?: string[];
  effects?: string[];
  tools?: string[];
  commandPrefixes?: string[];
  hosts?: string[];
  paths?: string[];
  sets?: string[];
  mcp?: { server: string; tool?: string }[];
}

export interface BotRule {
  id: string;
  list: 'ask' | 'allow';
  /** The owner's own words. */
  text: string;
  /** Null: only the words count. */
  match: RuleMatch | null;
  /** Absent: every bot of the library. */
  bots?: BotId[];
  createdAt: number;
  createdBy: string;
  source: 'card' | 'editor' | 'import';
  hits: number;
  lastHit?: number;
}

export interface RuleBook {
  v: 1;
  ask: BotRule[];
  allow: BotRule[];
  /** Imported rules that the owner has not accepted: never matched. */
  pending?: BotRule[];
  updated: number;
  seal?: string;
}

export interface RulesView {
  book: RuleBook;
  /** Changed outside the host, so that nothing is allowed until the owner has looked at it. */
  broken?: { at: number; why: 'missing' | 'key' | 'mac' };
  rev?: string;
  /** The library's collections, which rules can name. */
  sets?: { id: string; name: string }[];
}
