// What we use of the app server's protocol. Its messages carry no member `jsonrpc`.
import { clientInfo } from '../queries/index.ts';

export const CODEX_ARGS = ['app-server'];

export type Params = Record<string, unknown>;

/**
 * A picture is given by its path alone, so its file has to be complete before the request goes out
 * and must stay until Codex has read it.
 */
export type UserInput = { type: 'text'; text: string; text_elements: [] } | { type: 'localImage'; path: string };

/** The answer to a thread's start or resume. */
export interface OpenedThread {
  /**
   * The models are `unknown` because the answer is cast, not checked. `modelOf` takes the outer
   * one first, then the thread's, and passes over what is no string or empty.
   */
  thread?: { id?: string; model?: unknown };
  model?: unknown;
  approvalPolicy?: unknown;
}

/**
 * In milliseconds. The keys are also the list of methods that a `Call` accepts, so a new method
 * needs its limit here before any code that sends it compiles. `model/list` and `account/read` are
 * missing because they go through `queryCodex` or `askCodex`, which bring their own limits.
 */
const TIME_LIMITS = {
  initialize: 15_000,
  'thread/start': 30_000,
  'thread/resume': 30_000,
  'thread/unarchive': 15_000,
  'thread/settings/update': 15_000,
  'thread/compact/start': 30_000,
  'thread/goal/set': 30_000,
  'thread/goal/get': 15_000,
  'thread/goal/clear': 15_000,
  'thread/fork': 60_000,
  'thread/revert': 60_000,
  'thread/turns/list': 30_000,
  'thread/inject_items': 30_000,
  'thread/backgroundTerminals/list': 5000,
  'thread/backgroundTerminals/terminate': 5000,
  'turn/start': 30_000,
  'turn/steer': 15_000,
  'turn/interrupt': 5000,
  'mcpServerStatus/list': 10_000,
  'hooks/list': 5000,
  'config/read': 5000,
};

export type CodexMethod = keyof typeof TIME_LIMITS;

/** Sends a request under its method's time limit. */
export type Call = <Result = unknown>(method: CodexMethod, params: object) => Promise<Result>;

/**
 * Since `CodexMethod` is made from the table's own keys, the lookup finds a number for each method
 * that the type lets through.
 */
export const timeLimitOf = (method: CodexMethod): number => TIME_LIMITS[method];

/** There are many of these, and nothing reads them. */
export const CODEX_OPT_OUT = [
  ...['item/reasoning/textDelta', 'item/reasoning/summaryPartAdded', 'item/fileChange/outputDelta'],
  ...['item/commandExecution/terminalInteraction', 'item/mcpToolCall/progress', 'command/exec/outputDelta'],
  ...['process/outputDelta', 'process/exited', 'mcpServer/startupStatus/updated'],
  ...['mcpServer/event/stream/notification', 'hook/started', 'hook/completed'],
  ...['fuzzyFileSearch/sessionUpdated', 'fuzzyFileSearch/sessionCompleted'],
  ...['thread/realtime/started', 'thread/realtime/closed', 'thread/realtime/error'],
  ...['thread/realtime/item/started', 'thread/realtime/item/completed', 'thread/realtime/itemAdded'],
  ...['thread/realtime/item/transcript/delta', 'thread/realtime/outputAudio/delta', 'thread/realtime/sdp'],
  ...['thread/realtime/transcript/delta', 'thread/realtime/transcript/done'],
  ...['turn/diff/updated', 'skills/changed', 'app/list/updated', 'fs/changed'],
  ...['thread/readState/changed', 'thread/queue/changed', 'thread/prediction/updated'],
];

/** A turn's collaboration mode is part of the experimental interface. */
export const codexInitParams = (version: string) => ({
  clientInfo: clientInfo(version),
  capabilities: { experimentalApi: true, requestAttestation: false, optOutNotificationMethods: CODEX_OPT_OUT },
});
