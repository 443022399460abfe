import type { AgentTool } from '@earendil-works/pi-agent-core';
import type { CardAnswer, PermCall } from '../guard/index.ts';
import type { PhoneTiming } from '../messages/index.ts';
import type { PhoneDirection, PhoneSnap } from './native.ts';

export const PHONE_TOOL_NAMES = [
  'phone_apps',
  'phone_launch',
  'phone_observe',
  'phone_act',
  'phone_share',
  'phone_clock',
  'phone_collect',
  'phone_find',
  'phone_screenshot',
  'phone_look',
  'phone_hand_over',
] as const;
export type PhoneToolName = (typeof PHONE_TOOL_NAMES)[number];

/** They change nothing on the phone. */
export const PHONE_READ_TOOLS: readonly PhoneToolName[] = [
  'phone_apps',
  'phone_observe',
  'phone_collect',
  'phone_find',
  'phone_screenshot',
  'phone_look',
];

/** `all`: each app once and each risky step; `pay`: payments only; `none`: nothing. */
export type PhoneLevel = 'all' | 'pay' | 'none';

export interface PhoneCard {
  tool: PhoneToolName;
  title: string;
  detail: string;
  /** The button that allows all that follows; null for no such button. */
  allLabel: string | null;
}

export interface PhoneChoice {
  tool: PhoneToolName;
  title: string;
  detail: string;
  options: string[];
}

export interface PhoneToolOptions {
  /** The conversation. */
  sid: string;
  /** Of a subagent: the conversation's id, `#` and its number. */
  lane?: string;
  /** Throws for what plan mode or the user's rules refuse. */
  denied(call: PermCall): void;
  /** The conversation runs without cards for single apps. */
  bypass(): boolean;
  level(): PhoneLevel;
  /** The conversation's model reads images. */
  canSee(): boolean;
  /** Whether the user's interjections reach this lane; they do by default. */
  steerable?: boolean;
  /** Other agents have the phone's screens, and this one waits; or it no longer does. */
  onWait?(isWaiting: boolean): void;
  /** Nobody is there to take the phone. */
  bot?: boolean;
  /** Asks a model that reads images. */
  look?(jpeg: string, prompt: string, system: string, signal?: AbortSignal): Promise<string>;
  ask(card: PhoneCard, signal?: AbortSignal): Promise<CardAnswer>;
  /** The text of the chosen option; null when the card went without an answer. */
  choose(card: PhoneChoice, signal?: AbortSignal): Promise<string | null>;
}

export interface PhoneRouteStep {
  action: 'tap' | 'long_press' | 'type' | 'scroll' | 'back' | 'enter';
  /** Texts may hold slots: `{v0}`, `{v1}`, … */
  target?: string;
  text?: string;
  direction?: PhoneDirection;
  expect?: string;
  risk?: string;
}

/** A way through an app that has served a task. */
export interface PhoneRoute {
  id: string;
  /** The package in which it begins. */
  app: string;
  /** Task texts that it has served, with slots. */
  asks: string[];
  steps: PhoneRouteStep[];
  hits: number;
  fails: number;
  used: number;
  at: number;
}

export interface PhoneRouteStore {
  /** `on`: new routes may be learned. */
  load(): Promise<{ on: boolean; routes: PhoneRoute[] }>;
  save(route: PhoneRoute): Promise<unknown>;
  remove(id: string): Promise<unknown>;
}

/** A reading, with what its phone has told besides. */
export interface KnownScreen extends PhoneSnap {
  appName?: string;
  screen: { width: number; height: number };
  /** The text that was last shared to the app. */
  shared?: string;
}

export interface PhoneRunnerOptions {
  /** The user sits at a computer, not at the phone. */
  remote?: boolean;
  /** Without one nothing is learned or replayed. */
  routes?: PhoneRouteStore;
  /** Somebody begins or ends to wait for a background screen. */
  onChange?(): void;
}

export interface PhoneReplayed {
  /** For the model, with the user's words; empty when nothing was done. */
  note: string;
  mode: 'done' | 'handback' | 'none';
  /** Steps done, of how many. */
  done: number;
  total: number;
  ms: number;
}

export interface PhoneTurnOutcome {
  ok: boolean;
  answer: string;
  /** The task was the conversation's first message. */
  first: boolean;
}

/** Operates one phone for all conversations that use it. */
export interface PhoneRunner {
  /** The eleven tools, in the order of `PHONE_TOOL_NAMES`. */
  tools(options: PhoneToolOptions): AgentTool[];
  /** A turn of the main agent is over: its background screen goes back. */
  end(sid: string): void;
  endLane(lane: string): void;
  /** `auto`: no word of the user began it, so counts and stops stay. */
  newTurn(sid: string, auto?: boolean): void;
  /** The user has interjected: a running tool ends at its next step. True when there was one. */
  poke(sid: string): boolean;
  /** Goes a learned road before the model is asked, with the cards of this conversation's `tools`. */
  replay(
    sid: string,
    task: string,
    options?: { signal?: AbortSignal; onStart?(app: string): void },
  ): Promise<PhoneReplayed | null>;
  /** Before `end`. */
  learn(sid: string, task: string, outcome: PhoneTurnOutcome): Promise<void>;
  /** Once for each call. */
  timing(sid: string, callId: string): PhoneTiming | undefined;
  resetGuards(sid: string): void;
  /** The reading to which refs of this number belong, if it is still the current one. */
  snapshot(sid: string, gen: number): KnownScreen | null;
  appName(pkg: string): string | undefined;
  /** What the user has allowed for a whole conversation, by the apps' names. */
  allowed(): { sid: string; app: string }[];
  /** Cards show again; without a conversation in all of them. */
  forgetAllowed(sid?: string): void;
}
