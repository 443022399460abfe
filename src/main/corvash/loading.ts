// The host loads when a hub chat first needs it. Until then nothing of the hub runs or waits.
import { existsSync } from 'node:fs';
import { hubPath } from './folder/index.ts';
import type { McpProvider, ProjectTools } from './mcp/index.ts';
import type { DudorReader } from './transfer/index.ts';

type Host = typeof import('./host/index.ts');

/** The question cards, which need nothing else of the hub. */
export const loadQuestions = () => import('./questions/index.ts');

let readDudor: DudorReader = async () => [];
let libraryTools: McpProvider | undefined;
let projectTools: ProjectTools = async () => [];
let loading: Promise<Host> | undefined;
let loaded: Host | undefined;

/** How the hub reads the history of a Dudor chat that moves to a shell. */
export function readDudorWith(reader: DudorReader): void {
  readDudor = reader;
}

/** Hands over the library's tools, which every later turn's shell is offered. */
export function corvashMcpProvide(provider: McpProvider): void {
  libraryTools = provider;
}

/** How a turn's shell gets the tools of what its conversation is about, such as a song. */
export function corvashLendTools(toolsFor: ProjectTools): void {
  projectTools = toolsFor;
}

async function load(): Promise<Host> {
  const host = await import('./host/index.ts');
  host.startHost(
    readDudor,
    () => libraryTools,
    (sid) => projectTools(sid),
  );
  loaded = host;
  return host;
}

/** One promise for all callers, so that their requests take effect in the order in which they came. */
export function loadCorvash(): Promise<Host> {
  loading ??= load().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

export const corvashIfLoaded = (): Host | undefined => loaded;

/** Takes effect at once where the host is loaded, and loads nothing for a user who has never had a hub chat. */
export async function corvashReset(sid: string): Promise<void> {
  if (loaded) loaded.corvashReset(sid);
  else if (existsSync(hubPath('runs'))) (await loadCorvash()).corvashReset(sid);
}
