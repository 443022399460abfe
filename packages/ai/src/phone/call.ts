import type { ImageContent, TextContent } from '@earendil-works/pi-ai';
import type { PermCall } from '../guard/index.ts';
import type { PhoneTiming } from '../messages/index.ts';
import type { GuardState } from './guards.ts';
import type { PhoneApp, PhoneNative, PhoneSnap } from './native.ts';
import type { PhoneRecord } from './routes.ts';
import type { PhoneToolName, PhoneToolOptions } from './types.ts';

/*
 * The seam between the runner and the bodies of its tools. The runner queues the calls of a lane, refuses them while its
 * guard is stopped, counts their errors, measures them and decorates their results; a tool does the rest through this.
 */

/** What an agent's background screen is known by. */
export interface PhoneLane {
  /** The latest reading, with stable refs. */
  snap?: PhoneSnap;
  /** The one that the model has seen last. */
  seen?: PhoneSnap;
  /** From a ref's number to the phone's own index. */
  native: ReadonlyMap<number, number>;
  guard: GuardState;
  /** The apps whose readings carry a screenshot. */
  shots: Set<string>;
  records: PhoneRecord[];
  /** The text that was last shared to the app in front. */
  shared?: string;
  /** A new turn has begun: the next result shows the whole screen. */
  fresh: boolean;
}

export interface PhoneCall {
  tool: PhoneToolName;
  args: Record<string, unknown>;
  signal?: AbortSignal;
  options: PhoneToolOptions;
  /** The user sits at a computer, not at the phone. */
  remote: boolean;
  lane: PhoneLane;
  /** Its operations are measured, and stop with the call, all but `takeBack`. They fail with the phone's own words. */
  phone: PhoneNative;
  timing: PhoneTiming;
  /** The user has interjected: a tool of several steps ends at the next one. */
  interrupted(): boolean;
  /** Resolves once the phone and the lane's background screen are there. */
  ready(): Promise<void>;
  /** How much the phone can do; known after `ready`. */
  acting(): number;
  screen(): { width: number; height: number } | undefined;
  apps(): Promise<PhoneApp[]>;
  /** By package or name; fails for an app that the phone lacks. */
  findApp(text: string): Promise<PhoneApp>;
  appName(pkg: string): string | undefined;
  /** Throws for what plan mode or the user's rules refuse. */
  denied(input: PermCall['input']): void;
  /** The card for an app, once for each conversation and only at the level `all`. */
  askPerApp(key: string, app: string, step: string): Promise<void>;
  /** A reading with stable refs, which becomes the lane's current one without being shown to the model. */
  hold(snap: PhoneSnap): PhoneSnap;
  /** The same for a reading that the model gets, with its follow-up screenshot; without one for what is held. */
  take(snap?: PhoneSnap): Promise<PhoneSnap>;
  /** The whole screen, with the app's guide the first time. */
  screenText(snap: PhoneSnap): string;
  /** The phone's failure as the model is to read it. */
  phoneError(error: unknown, app?: string): Error;
  /** Fails for a phone whose app is too old for this. */
  tooOld(feature: string): Error;
  /** An error that is neither counted nor rephrased, such as the user's refusal. */
  passThrough(message: string): Error;
}

export interface PhoneToolResult {
  content: (TextContent | ImageContent)[];
  details: undefined;
}

export interface PhoneToolBody {
  name: PhoneToolName;
  description: string;
  parameters: object;
  run(call: PhoneCall): Promise<PhoneToolResult>;
}
