import type { PermMode } from './approvals.ts';
import type { ModelRef } from './models.ts';
import type { Rights } from './rights.ts';

/** When a task runs, in local time. Days are numbered from 0, Sunday, to 6; none means every day. */
export type ScheduleSpec =
  { kind: 'once'; at: number } | { kind: 'every'; minutes: number } | { kind: 'daily'; time: string; days?: number[] };

export interface RunOutcome {
  status: 'ok' | 'error';
  chat?: string;
  error?: string;
}

/** What the user chooses for a task. */
export interface TaskFields {
  id: string;
  name: string;
  prompt: string;
  spec: ScheduleSpec;
  enabled: boolean;
  /** Absolute. Without one a run gets a folder of its own, like any chat. */
  project?: string;
  perm?: PermMode;
  model?: ModelRef | null;
  /** `thread` continues one chat; otherwise each run opens a new one. */
  mode?: 'new' | 'thread';
  /** Id of the chat that a thread continues, or that a reminder leads to. */
  chat?: string;
  /** Only notifies, and runs no turn. */
  remind?: boolean;
  /** From now on it belongs to the library that is open. */
  here?: boolean;
}

export interface ScheduledTask extends Omit<TaskFields, 'here'> {
  created: number;
  /** Where it was made and keeps its chats: it runs only there. `folder` finds one that was moved. */
  library?: { path: string; folder: string };
  /** For pages: the name of its library, while another one is open. */
  elsewhere?: string;
  /** 0 or absent when it will not run again. */
  next?: number;
  last?: { at: number; status: 'running' | RunOutcome['status']; chat?: string; error?: string };
}

/** How far a run had come in a page that is gone. */
export interface BegunRun {
  chat: string;
  at: number;
}

export interface ChatWake {
  at: number;
  prompt: string;
  reason?: string;
}

export interface ChatLoop {
  prompt: string;
  /** In ms. Without it the model's own wake-ups set the pace. */
  every?: number;
  next?: number;
  until: number;
  runs: number;
}

export interface ChatTimer {
  wake?: ChatWake;
  loop?: ChatLoop;
}

/** By session key. */
export type ChatTimers = Record<string, ChatTimer>;

export interface ScheduleRequests {
  'schedules:list': () => ScheduledTask[];
  /** Adds a task, or lays these fields over the one with the same id. */
  'schedules:save': (task: Partial<TaskFields>) => ScheduledTask;
  'schedules:remove': (id: string) => void;
  /** False when there is no such task, or no window to run it. */
  'schedules:runNow': (id: string) => boolean;
  /** The page is about to send a due task's prompt in this chat. */
  'schedules:begin': (id: string, chat: string) => void;
  'schedules:done': (id: string, outcome: RunOutcome) => void;
  'schedules:ready': () => void;
  /** Claims the timers that no other window counts. */
  'schedules:timers': () => ChatTimers;
  'schedules:setTimer': (key: string, timer: ChatTimer | null) => void;
  /** The data folder was copied here: nothing runs by itself until somebody has said whether it shall. */
  'schedules:areHeld': () => boolean;
  /** Without `runHere` all tasks are switched off and the chats' timers forgotten. */
  'schedules:settle': (runHere: boolean) => void;
  /** Brings the window forward, also out of the background. */
  'schedules:reveal': () => void;
}

export const rights: Rights<ScheduleRequests> = {
  'schedules:list': 'view',
  'schedules:save': 'approve',
  'schedules:remove': 'operate',
  'schedules:runNow': 'approve',
  'schedules:begin': 'operate',
  'schedules:done': 'operate',
  'schedules:ready': 'operate',
  'schedules:timers': 'view',
  'schedules:setTimer': 'operate',
  'schedules:areHeld': 'view',
  'schedules:settle': 'approve',
  'schedules:reveal': 'never',
};

export interface ScheduleEvents {
  'schedules:due': [task: ScheduledTask, begun?: BegunRun];
  'schedules:changed': [tasks: ScheduledTask[]];
  /** The window is to count these from now on. */
  'schedules:timers': [timers: ChatTimers];
  /** Every window shows a chat's timer; the one that is told `counted` fires it. */
  'schedules:timer': [key: string, timer: ChatTimer | null, counted: boolean];
}
