/*
 * Decides which shell and which model a hub conversation runs on. `chooseHub` looks for a usable
 * shell and passes it to `chooseHubShell`, which writes it into the session's harness and saves
 * the chat. A conversation that already has messages keeps its shell there and is led to a
 * transfer instead. Shells come from the hub store, the current choice from the session. The model
 * functions compute a value and leave storing it to their caller.
 */
import type { CatalogShell, Harness, OptDescriptor, ShellInfo, ShellModel, ShellModels } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { openSettings, useAppStore } from '../../frame/app/index.ts';
import { patchSession, saveChat, sendConfig, sessionOf, useSession } from '../chat/index.ts';
import { focusComposer } from '../composer/index.ts';
import { corvash, detectShells, useHub } from '../hub/index.ts';
import { isPhonePage, useAnswer } from '../thread/index.ts';
import { askWhereTo } from './transfer/TransferLayer.tsx';
import { REVAZEZ, transferChat } from './transfer/transfer.ts';

export const shellOf = (key: string): CatalogShell | undefined =>
  useHub.getState().catalog.find(({ id }) => id === sessionOf(key).harness?.shell);

/**
 * The hook form of `shellOf`: it selects from both stores while rendering, where `shellOf` takes a
 * single reading for code outside a component.
 */
export function useShell(key: string): CatalogShell | undefined {
  const shell = useSession(key, ({ harness }) => harness?.shell);
  return useHub(({ catalog }) => catalog.find(({ id }) => id === shell));
}

export function useShellModels(shell = ''): ShellModels | undefined {
  const detections = useHub((hub) => hub.detections);
  return useAnswer(shell, () => corvash().models(shell), detections)?.value;
}

/** Sets a conversation's shell, or some of its options. Once it has begun, only a transfer changes its shell. */
export async function chooseHubShell(key: string, choice: Partial<Harness>): Promise<void> {
  const { harness: current, messages } = sessionOf(key);
  const shell = choice.shell ?? current?.shell;
  // Options alone can't start a harness: they need a shell, either in the choice or already in the
  // session.
  if (!shell) return;
  const isSame = shell === current?.shell;
  if (!isSame && messages.length > 0) return;
  // The order of the spreads matters. On the same shell the former options stay and the choice
  // overrides them; on another shell nothing of the old harness survives, its session id included.
  // The test is `'model' in choice`, so a model reset to undefined also clears `actualModel`.
  patchSession(key, {
    engine: 'harness',
    vibeMode: 'full',
    harness: { ...(isSame && current), ...choice, shell },
    ...((!isSame || 'model' in choice) && { actualModel: undefined }),
    ...(!isSame && { limits: undefined, harnessCtx: undefined }),
  });
  // Before the first message there is nothing to reconfigure, so the choice is only saved.
  await Promise.all([messages.length > 0 && sendConfig(key), saveChat(key)]);
}

/** A conversation that has begun goes on in a new one. */
export const leaveHub = async (key: string, name: string): Promise<string> =>
  sessionOf(key).messages.length > 0 ? transferChat(key, { ...REVAZEZ, name }) : key;

/** Puts a new conversation on the shell that is `wanted`, or else on the first usable one. */
export async function chooseHub(key: string, wanted?: string): Promise<void> {
  const { harness, messages } = sessionOf(key);
  if (harness && !wanted) return;
  if (messages.length > 0) return askWhereTo(key);
  // Without `wanted` the id is compared with itself, so the first shell in state `ok` fits.
  const fits = ({ id, state }: ShellInfo) => state === 'ok' && id === (wanted ?? id);
  const detect = () =>
    corvash()
      .detect()
      .catch(() => []);
  const known = useHub.getState().shells;
  // Detection runs only when no known shell fits. If it fails, the list is empty and the messages
  // below take over.
  const shells = known.some(fits) ? known : await detect();
  const usable = shells.find(fits);
  if (usable) {
    await chooseHubShell(key, { shell: usable.id });
    return focusComposer(key);
  }
  // Falls back to the bare id when detection doesn't list the wanted shell. It stays undefined
  // only if no shell was asked for, which leads to the general hints below.
  const name = shells.find(({ id }) => id === wanted)?.name ?? wanted;
  if (name) throw new Error(tx('{name} 现在用不了，请看 设置 › Corvash', { name }));
  if (isPhonePage()) return useAppStore.getState().showToast(tx('这台电脑还没有可用的 Corvash 外壳。'));
  openSettings('corvash');
  void detectShells(true);
}

/** The entry of the chosen model. A name outside the list has none. */
export const modelOf = (list: ShellModels | undefined, id = 'default'): ShellModel | undefined =>
  list?.models.find((model) => model.id === id);

/**
 * The flag must be exactly true, so an unknown model or a missing flag counts as unmet.
 */
export const isMet = ({ needs }: OptDescriptor, model?: ShellModel): boolean =>
  !needs || model?.flags?.[needs.flag] === true;

/** The choice of another model, without the options that belonged to the former one. */
export function modelChoice(shell: CatalogShell, harness: Harness, list: ShellModels, id: string): Partial<Harness> {
  // The default model is stored as no model at all, so choosing it again also returns an empty
  // choice that clears nothing.
  const model = id === 'default' ? undefined : id;
  if (model === harness.model) return {};
  const keepsEffort = modelOf(list, id)?.efforts?.includes(harness.effort ?? '');
  // An option that names another model can't name the one now chosen: with `fallback: 'b'`,
  // switching to `b` clears `fallback`.
  const cleared = shell.opts.filter(
    ({ key, resetOnModel, choices }) => resetOnModel || (choices === 'otherModels' && harness[key] === id),
  );
  // The cleared keys are present with the value undefined, because the caller spreads this over
  // the old harness. A key left out would keep its old value.
  return {
    ...Object.fromEntries(cleared.map(({ key }) => [key, undefined])),
    model,
    effort: keepsEffort ? harness.effort : undefined,
  };
}

/** The id of the model that a name stands for: its id, its display name, or a word of its id. */
export function resolveShellModel(name: string, models: readonly ShellModel[]): string {
  const wanted = name.trim().toLowerCase();
  const all = models.filter(({ id }) => id !== 'default');
  const exact = all.find(({ id }) => id.toLowerCase() === wanted);
  if (exact) return exact.id;
  const named = all.filter((model) => model.name.toLowerCase() === wanted);
  // A display name counts before a word of the id. `gpt-5.1-sol` splits into gpt, 5, 1 and sol, so
  // `sol` finds it but `5.1-sol` is not a word.
  const candidates =
    named.length > 0
      ? named
      : all.filter(({ id }) =>
          id
            .toLowerCase()
            .split(/[^\p{L}\p{N}]/u)
            .includes(wanted),
        );
  if (candidates.length === 1) return candidates[0]!.id;

  // Keeps the ids that are nothing but a version and the wanted family. `gpt-5-sol` reads as 5.0,
  // while `gpt-6-sol-mini` doesn't match and drops out.
  const versions = candidates.flatMap(({ id }) => {
    const [, major, minor = 0, family] = /^gpt-(\d+)(?:\.(\d+))?-([a-z]+)$/.exec(id.toLowerCase()) ?? [];
    return family === wanted ? { id, major: Number(major), minor: Number(minor) } : [];
  });
  const newerFirst = (a: (typeof versions)[0], b: typeof a) => b.major - a.major || b.minor - a.minor;
  const [newest, next] = versions.sort(newerFirst);
  // The newest wins only if each candidate is a plain version of the family and the top two
  // differ. Otherwise the choice would be a guess, and the error lists the ids.
  if (newest && next && versions.length === candidates.length && newerFirst(newest, next) !== 0) return newest.id;
  const ids = (candidates.length > 0 ? candidates : all).map(({ id }) => id).join(', ');
  throw new Error(
    mt(`无法确定模型 ${name}。可选模型：${ids}`, `Cannot determine the model ${name}. Available models: ${ids}`),
  );
}
