import type { Message } from '@lumivane/ai/messages';
import type { Decl, SystemPlanInput } from '@lumivane/ai/plan';
import type { SandboxSettings } from '@lumivane/core/channels';
import type { AppWindow } from '@lumivane/runtime';
import type { ToolOut } from '../../workspace-files/index.ts';

/** A subagent or a workflow's worker, which calls tools in its conversation's name. */
export interface Asker {
  /** Stands before the titles of its cards. */
  label: string;
  /** Its own working copy, if it does not work in the conversation's folder. */
  root?: string;
  /** The workflow run that it belongs to. */
  run?: string;
  /** That of its own loop. */
  id?: string;
  /** The conversation does not wait for it. */
  background?: boolean;
  /** Runs each of its commands, once that is approved. */
  shell?<T>(command: () => Promise<T>, signal?: AbortSignal): Promise<T>;
}

/** For what a list of tools is made. */
export interface ToolOccasion {
  /** The conversation so far; the tools that it has called stay declared. */
  history?: readonly Message[];
  /** The history as it is when a tool runs; absent where it lives in another process. */
  liveHistory?(): readonly Message[] | undefined;
  /** The model's context window under the conversation's cap. */
  contextWindow?(): number;
  /** Whether the conversation's model can. */
  seesImages?(): boolean;
  /** The list is only to be shown, so nothing is asked of the user. */
  preview?: boolean;
}

/** For whom a list of tools is made. */
export interface ToolScope extends ToolOccasion {
  window: AppWindow;
  sid: string;
  /** Absent for the main agent. */
  asker?: Asker;
  /** The folder to work in as it is now; empty when there is none. */
  root(): string;
  /** It has a tool to read files with. */
  readsFiles?: boolean;
  /** How many tools the conversation has besides. */
  others?: number;
}

export interface ToolContext extends Omit<ToolScope, 'root'> {
  /** Never empty for a tool that needs it. */
  root: string;
  signal?: AbortSignal;
  /** Absent when a command is to run outside the sandbox. */
  sandbox?: SandboxSettings;
}

/** What the chat shows of a call besides its text. No model sees it. */
export interface ToolDetails {
  path?: string;
  /** Unified. */
  diff?: string;
  exitCode?: number | null;
}

export interface ToolDecl extends Decl {
  label: string;
  /** Shown in the settings in place of the description. */
  hint?: string;
}

export interface CardText {
  title: string;
  detail: string;
}

export const cardOf = (tool: string, { title, detail }: CardText, asker?: Asker) => ({
  tool,
  title: asker ? `${asker.label} · ${title}` : title,
  detail,
  ...(asker?.run && { worker: asker.run }),
});

interface ToolResult extends ToolOut {
  details?: ToolDetails;
  isError?: boolean;
}

/** A tool that the main process carries out itself. Its arguments have been checked against `parameters`. */
export interface MainTool<Args = object> extends ToolDecl {
  needsRoot?: boolean;
  /** For a tool that only some conversations get. */
  when?(plan: SystemPlanInput): boolean;
  /** Shows a card for every call, at all levels but `bypass`. */
  confirm?: boolean;
  /** Its card shows all that would be lost, so the answer holds only while the card is still true. */
  overwrites?: boolean;
  /** Throws for a call that must not be made, before anybody is asked about it. */
  check?(args: Args, context: ToolContext): Promise<void>;
  /** What a card says, should one be needed. Throwing spares the user a card for a call that cannot work. */
  approval?(args: Args, root: string): CardText | Promise<CardText>;
  run(args: Args, context: ToolContext): string | Promise<string | ToolResult>;
}

/** Types a tool's handlers by its arguments, and fits it into a list with others. */
export const defineTool = <Args extends object>(tool: MainTool<Args>): MainTool => tool;

export { flag, number, parameters, text } from '@lumivane/ai/tool-schema';
