import type { Rights } from './rights.ts';

/**
 * How much an agent may do unasked. `manual` asks before every change, `edits` lets changes of the project's files
 * through, `plan` refuses every change, `auto` leaves the rest to a review model, `bypass` never asks.
 */
export type PermMode = 'manual' | 'edits' | 'plan' | 'auto' | 'bypass';

/** The owner's rules, such as `Bash(git push *)` or `Read(.env)`. Deny holds over ask, and ask over allow. */
export interface PermRules {
  deny: string[];
  ask: string[];
  allow: string[];
}

/** Applied to the rules as they are stored at that moment, so it never overwrites newer ones. */
export interface PermRuleChange {
  op: 'add' | 'remove';
  list: keyof PermRules;
  rule: string;
}

/** `allowAll` also covers the rest of the conversation; `allowRule` also saves the card's rule. */
export type Decision = 'allow' | 'deny' | 'allowAll' | 'allowRule';

/** A card that waits for the user: a permission, a question or a plan. */
export interface Approval {
  /** The tool that asks; `question` for questions and plans. */
  tool: string;
  title: string;
  detail: string;
  /** Why the user is asked, such as that a path leads out of the project: one line to show with the title. */
  note?: string;
  /** The subagent or workflow worker that asks. */
  worker?: string;
  /** Id of the tool call that asks. */
  call?: string;
  /** Text of the button that answers `allowAll`: absent for the usual one, null for no such button. */
  allLabel?: string | null;
  /** The window must really ask, even in a conversation with full access. */
  always?: boolean;
  /** The refusal of what it asks about tells the model the user's reason. */
  takesReason?: boolean;
  /** The rule that `allowRule` saves; without one that answer is not offered. */
  rule?: string;
  /** The user picks one. */
  options?: string[];
  /** The option that only closes the card. */
  cancel?: string;
  /** The options that let an outside shell do more, with who may pick them: the computer's user, or an approving phone. */
  widening?: Record<string, 'computer' | 'approve'>;
  /** The user types a text. */
  input?: { initial?: string; placeholder?: string };
  /** The card approves a plan: the id of its block, or the name of the tool that handed in the one in `detail`. */
  plan?: string;
  /** Another page runs the turn and keeps its conversation; this one only lets the user answer. */
  elsewhere?: boolean;
  /** To a phone: why only the computer's user may allow this. */
  computerOnly?: string;
}

export interface PendingApproval {
  sid: string;
  id: number;
  a: Approval;
}

export interface ApprovalRequests {
  /**
   * A question is answered with `allow` and the picked or typed text, and cancelled with `deny`. With the denial of a
   * card that takes a reason comes that reason.
   */
  /** Gives the decision that counts, which is another window's where that was faster. */
  'agent:approve-result': (id: number, decision: Decision, value?: string) => Decision;
  /** The cards that wait for the asking window, oldest first, with those whose own window is gone; `ofAll` gives every one. */
  'agent:pending-approvals': (ofAll?: boolean) => PendingApproval[];
  /** The conversations in which the user has allowed everything; `end` takes one of them out first. */
  'agent:trusted': (end?: string) => string[];
  /** Whether a chat's file may give it this level. `auto` and `bypass` count only where they were chosen on this device. */
  'agent:isOwnLevel': (sid: string, level: PermMode) => boolean;
  /** Gives the stored rules, after applying one change or replacing them whole. */
  'agent:permRules': (update?: PermRuleChange | PermRules) => PermRules;
}

export const rights: Rights<ApprovalRequests> = {
  'agent:approve-result': 'approve',
  'agent:pending-approvals': 'view',
  'agent:trusted': (end) => (end === undefined ? 'view' : 'operate'),
  'agent:isOwnLevel': 'view',
  'agent:permRules': (change) => (change ? 'approve' : 'view'),
};

export interface ApprovalEvents {
  /** All that `agent:trusted` gives, whenever it changes. */
  'agent:trust': [sids: string[]];
  'agent:approve': [sid: string, id: number, card: Approval];
  /** To every window, however the card ended. */
  'agent:approval-done': [id: number, decision: Decision];
}
