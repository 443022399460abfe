import type { ToolReply } from './agent.ts';
import type { Rights } from './rights.ts';

export interface PageToolRequests {
  'agent:tool-result': (call: number, reply: ToolReply) => void;
  /** Said once by each load of a page, when it begins to listen: it has never heard of earlier calls. */
  'agent:tools-ready': () => void;
}

export const rights: Rights<PageToolRequests> = {
  'agent:tool-result': 'operate',
  'agent:tools-ready': 'view',
};

export interface PageToolEvents {
  'agent:tool': [sid: string, call: number, tool: string, args: unknown];
}
