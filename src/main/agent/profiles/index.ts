import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BARE_DEFAULT } from '@lumivane/ai/plan';
import type { BareConfig, BareProfileChange } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, getFolder, showMessage, showOpenDialog } from '@lumivane/runtime';
import { sandboxSupported } from '../../commands/index.ts';
import { readForChange } from '../../records/index.ts';
import { saveFileNow } from '../../save/index.ts';

interface Profile {
  id: string;
  name: string;
  config: BareConfig;
}

interface Profiles {
  active: string;
  profiles: Profile[];
}

const path = () => join(getFolder('userData'), 'zarize-bare.json');

let current: Profiles | undefined;

function completed(fields: unknown): BareConfig {
  const config = { ...BARE_DEFAULT, ...(isRecord(fields) && fields) };
  const { system, tools, extensions, paths } = config;
  if (!isRecord(fields) || typeof system !== 'string' || ![tools, extensions, paths].every(Array.isArray)) {
    throw new Error(tx('不是有效的 Reruvovid 配置'));
  }
  return config;
}

function parse(stored: unknown): Profiles {
  if (!isRecord(stored)) throw new Error('No profiles');
  // An earlier form of the file was one configuration and nothing else.
  const listed = ('profiles' in stored ? stored.profiles : [{ id: 'default', config: stored }]) as Partial<Profile>[];
  const profiles = listed.map(({ id, name = '', config = {} }) => ({
    id: String(id),
    name,
    config: completed(config),
  }));
  const active = profiles.find(({ id }) => id === stored.active) ?? profiles[0];
  if (!active) throw new Error('No profile');
  return { active: active.id, profiles };
}

export function loadProfiles(): Profiles {
  try {
    current ??= parse(JSON.parse(readFileSync(path(), 'utf8')));
    return current;
  } catch {
    return parse({});
  }
}

const activeOf = ({ active, profiles }: Profiles) => profiles.find(({ id }) => id === active) as Profile;

/** The profile that every Reruvovid conversation uses. */
export const loadBare = (): BareConfig => activeOf(loadProfiles()).config;

/** A change counts only once it is on the disk. */
function update(change: (draft: Profiles) => void): void {
  const draft = structuredClone(current ?? readForChange(path(), parse) ?? parse({}));
  change(draft);
  saveFileNow(path(), JSON.stringify(draft, null, 2));
  current = draft;
}

/** Of the ticked tools only the known ones are kept. */
export function setBare(change: Partial<BareConfig>, knownTools: string[]): void {
  update((draft) => {
    const config = completed({ ...activeOf(draft).config, ...change });
    const tools = [...new Set(config.tools)].filter((name) => knownTools.includes(name));
    activeOf(draft).config = { ...config, tools };
  });
}

export function changeProfiles({ add, use, rename, remove }: BareProfileChange): void {
  update((draft) => {
    const exists = (id?: string): id is string => draft.profiles.some((profile) => profile.id === id);
    if (typeof add === 'string') {
      const added = { id: randomUUID().slice(0, 8), name: add, config: activeOf(draft).config };
      draft.profiles.push(added);
      draft.active = added.id;
    }
    if (exists(use)) draft.active = use;
    if (rename) activeOf(draft).name = rename;
    if (draft.profiles.length > 1) draft.profiles = draft.profiles.filter(({ id }) => id !== remove);
    if (!exists(draft.active)) draft.active = (draft.profiles[0] as Profile).id;
  });
}

/** Lets the user pick a Pi extension for the active profile, after a warning. */
export async function addBarePlugin(window: AppWindow | null): Promise<void> {
  const filters = [{ name: 'Pi', extensions: ['ts', 'js', 'mjs'] }];
  const [plugin] = await showOpenDialog(window, { title: tx('选择 Pi 插件'), filters });
  if (!plugin) return;
  const answer = await showMessage(window, {
    message: tx('只安装你信任的插件'),
    detail: sandboxSupported()
      ? tx('插件是直接运行的代码，可以绕过审批。Lumivane 的沙箱开着时，它也在沙箱里。')
      : tx('插件是直接运行的代码，可以绕过审批，并且能碰到这台电脑上你能碰到的所有文件。'),
    buttons: [tx('取消'), tx('安装')],
    preferred: 0,
    cancel: 0,
  });
  if (answer !== 1) return;
  update((draft) => {
    const { config } = activeOf(draft);
    config.paths = [...new Set([...config.paths, plugin])];
  });
}
