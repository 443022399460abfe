// From a registered request to its first turn: is the shell usable, can it do this, and has the user agreed?
import type { ResolvedCaps, ShellId, ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { changeNote } from '../../project-programs/index.ts';
import type { Ask, ShellAdapter, TurnRequest } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { isStopped, type Live, untilAbort } from './live.ts';
import type { CoreDeps, PromptOpts } from './ports.ts';

export const isUsable = ({ state, path }: ShellInfo): boolean => state === 'ok' && Boolean(path);

/** Looks once more when the cache says no: the user may just have installed or upgraded the shell. */
export async function detect(deps: CoreDeps, id: ShellId, stop?: AbortSignal): Promise<ShellInfo> {
  const info = await deps.shell(id);
  return isUsable(info) || stop?.aborted ? info : deps.shell(id, true);
}

export function unusableText({ stateError }: ShellMeta, { state, name, version }: ShellInfo): string {
  const own = stateError?.[state]?.(name, version);
  if (own) return own;
  if (state === 'old') return tx('{name} 的版本太旧了（{v}），请先升级', { name, v: version ?? '' });
  if (state === 'broken') return tx('{name} 没能运行，请在你自己的终端里检查', { name });
  return notFoundText(name);
}

export const notFoundText = (name: string): string => tx('没有找到 {name}，请先安装并在你自己的终端里登录', { name });

/** Why the shell can't take this request, if so. */
export function refusalOf(opts: PromptOpts, adapter: ShellAdapter, caps: ResolvedCaps): string | undefined {
  const { strictResume, compact, goal, text, harness } = opts;
  if (strictResume && !(caps.resume && harness.session)) return tx('找不到这段会话');
  if (compact) {
    if (!caps.compact || !(adapter.compact || adapter.meta.compactCommand)) return tx('这个外壳不支持压缩上下文');
    if (!harness.session) return tx('这段对话还没有外壳会话，没有可压缩的内容');
  }
  if (goal) {
    if (!caps.goal || !adapter.goal) return tx('这个外壳不支持目标');
    if (goal.op === 'resume' && !harness.session) return tx('这段对话还没有外壳会话，没有目标');
    if (goal.op === 'set' && !text.trim()) return tx('目标不能是空的');
  }
  return undefined;
}

/** Nothing when the card was cancelled, failed, or the request was stopped. */
async function askUser(deps: CoreDeps, live: Live, card: Ask): Promise<string | undefined> {
  const { signal } = live.ac;
  const answer = await untilAbort(deps.ask(live.opts.sid, card, signal), signal).catch(() => null);
  return isStopped(live) ? undefined : (answer ?? undefined);
}

/** Whether the shell's terms, if it has any, are acknowledged. */
export async function acknowledge(deps: CoreDeps, live: Live, { terms }: ShellMeta): Promise<boolean> {
  if (!terms || deps.ack?.has(terms.ackKey)) return true;
  const agree = tx('我了解，继续');
  const cancel = tx('取消');
  const card = { title: terms.title(), detail: terms.detail(), options: [agree, cancel], cancel };
  if ((await askUser(deps, live, card)) !== agree) return false;
  deps.ack?.add(terms.ackKey);
  return true;
}

/** What the user has not trusted as it is now, as lines for them. Nothing when all is trusted. */
export async function untrustedParts({ trust }: CoreDeps, { root, harness }: PromptOpts): Promise<string> {
  const config = trust.scan(root, harness.shell);
  if (config.length === 0 || (await trust.has(root, harness.shell))) return '';
  const programs = await trust.changedPrograms(root, harness.shell);
  return programs.length > 0 ? changeNote(programs) : config.join('\n');
}

/** Nothing when the user cancels. */
export async function askTrust(deps: CoreDeps, live: Live, meta: ShellMeta): Promise<TurnRequest['trust'] | undefined> {
  const detail = await untrustedParts(deps, live.opts);
  if (isStopped(live)) return undefined;
  if (!detail) return 'trusted';
  const load = tx('加载项目配置并信任此文件夹');
  const plain = meta.trust.plainChoice ? [tx('不加载，只用我自己的设置')] : [];
  const cancel = tx('取消');
  const options = [load, ...plain, cancel];
  const card = { title: tx('这个文件夹带有项目配置'), detail, options, cancel };
  // A phone can write such a configuration itself.
  const answer = await askUser(deps, live, { ...card, widening: { [load]: 'computer' } });
  if (answer !== load) return answer && plain.includes(answer) ? 'plain' : undefined;
  await deps.trust.add(live.opts.root, meta.id);
  // It has loaded the former configuration.
  const adapter = deps.adapters.require(meta.id);
  if (adapter.isResident) await adapter.stop?.(live.opts.sid);
  return 'trusted';
}
