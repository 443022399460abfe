// A chat's settings as the parameters of a thread and of a turn. Members without a value are left out on the wire.
import type { ShellModel } from '@lumivane/core/channels';
import type { KvDeps, McpAttachment, TurnRequest } from '../adapter/index.ts';
import { safeId } from '../launch-options/index.ts';
import { codexPolicy } from '../permissions/index.ts';
import type { OpenedThread } from './protocol.ts';

type Options = TurnRequest['cfg'];
export type Policy = ReturnType<typeof codexPolicy>;

const oneOf = (values: string[], value?: string) => values.find((known) => known === value);

export const chosenModel = (model?: string): string | undefined => (model && model !== 'default' ? model : undefined);

export const policyOf = (deps: KvDeps, sid: string, root: string): Policy =>
  codexPolicy(deps.getPerm(sid), root, deps.delegatedReadOnly?.(sid));

/** Without what the model does not offer, where that is known. */
export function codexClean(options: Options, info?: Pick<ShellModel, 'efforts' | 'tiers'>): Options {
  if (!info) return options;
  const { efforts = [], tiers = [] } = info;
  return {
    ...options,
    ultra: (options.ultra && efforts.includes('ultra')) || undefined,
    speed: tiers.find(({ id }) => id === options.speed)?.id,
    effort: oneOf(efforts, options.effort),
  };
}

/** These take effect only when a thread is started or resumed. */
export function codexThreadOpts({ speed, verbosity, web }: Options, mcp?: McpAttachment) {
  const config = Object.entries({
    mcp_servers: mcp?.config?.mcp_servers,
    model_verbosity: oneOf(['low', 'medium', 'high'], verbosity),
    web_search: web && (oneOf(['cached', 'live'], web) ?? 'disabled'),
  }).filter(([, value]) => value);
  return { config: config.length > 0 ? Object.fromEntries(config) : undefined, serviceTier: safeId(speed) };
}

/** A reviewer in the user's own settings must not take the approvals away from us. */
const approvals = ({ approvalPolicy }: Policy) => ({ approvalPolicy, approvalsReviewer: 'user' });

export const codexThreadBase = (
  { root, model }: { root: string; model?: string },
  policy: Policy,
  threadOpts?: ReturnType<typeof codexThreadOpts>,
) => ({ cwd: root, model: chosenModel(model), ...approvals(policy), sandbox: policy.sandbox, ...threadOpts });

/** `threadTier` is any tier that the thread may carry: a turn without a chosen speed leaves it. */
export const codexTurnOpts = ({ effort, ultra, summary, speed }: Options, threadTier?: string) => ({
  effort: ultra ? 'ultra' : effort || undefined,
  summary: oneOf(['auto', 'none'], summary),
  serviceTierForTurn: safeId(speed) ?? (threadTier && 'default'),
});

/** The thread keeps its mode and does not tell, so `default` has to be said too. */
export const codexCollab = (isPlan: boolean, model?: string, effort?: string) =>
  model
    ? {
        collaborationMode: {
          mode: isPlan ? 'plan' : 'default',
          settings: { model, reasoning_effort: effort, developer_instructions: null },
        },
      }
    : {};

/** What a turn's start and a change of the thread's settings have in common. */
export const codexTurnSettings = ({ model }: Options, policy: Policy, collab: ReturnType<typeof codexCollab>) => ({
  model: chosenModel(model),
  ...approvals(policy),
  sandboxPolicy: policy.sandboxPolicy,
  ...collab,
});

export const modelOf = ({ model, thread }: OpenedThread): string | undefined =>
  [model, thread?.model].find((name): name is string => typeof name === 'string' && name !== '');
