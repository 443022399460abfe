/*
 * Shows and changes the settings of one bot. Name, introduction and avatar go out through
 * bots.update, while the rest goes as a patch through bots.config.set, whose reply replaces the
 * local config. That config comes from the entry if it has one and is asked for otherwise; the
 * sections that need it are absent until it arrives. One fieldset around everything disables the
 * controls when the bot is not mine or the right to approve is missing.
 */
import {
  BOT_MAX,
  type BotConfig,
  type BotListEntry,
  type BotPermMode,
  inAllWords,
  permissionsOf,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { effortLabel, modelGroups } from '../../agents/models/index.ts';
import { ApproversNote, useAppStore, useMayDo } from '../../frame/app/index.ts';
import { PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { InlineTextInput } from '../InlineTextInput.tsx';
import { AvatarPicker } from '../list/index.ts';
import { PermissionsRow } from '../PermissionsRow.tsx';
import { type BotPatch, hostOf, LOCAL_HOST, tryBots, useBotsStore, useHostOfBot } from '../store/index.ts';
import { useBotModels } from './bot-models.ts';
import { ConnectorRows } from './ConnectorRows.tsx';

/**
 * The Record over BotPermMode turns a mode without a note into a type error, so the lookup by
 * permissionsOf needs no fallback.
 */
const permNotes: Record<BotPermMode, () => string> = {
  auto: () => tx('寻常的事由模型审，拿不准的问你。沙箱外的命令每条都问'),
  ask: () => tx('要紧的每一步都问你'),
  bypass: () => tx('什么都不问。只有付款、密码和安全设置还会问'),
};

/** Null takes a setting away. */
type ConfigPatch = { [Key in keyof BotConfig]?: BotConfig[Key] | null };

interface FoldersProps {
  config: BotConfig;
  /**
   * Sends only the fields in the patch and settles once the reply is in.
   */
  set: (patch: ConfigPatch) => Promise<void>;
}

function FoldersSection({ config: { botId, workspace, extraRead }, set }: FoldersProps) {
  const isHere = useHostOfBot(botId) === LOCAL_HOST;
  const platform = useAppStore((app) => app.platform);
  // Undefined unless the bot's host is the local one and the platform is not viaRemote. The
  // buttons that open the picker are drawn only when this exists.
  const choose = isHere && !platform?.viaRemote ? platform?.agent?.chooseFolder : undefined;
  // No path back from the picker means no change, so nothing is sent.
  const ask = async (use: (path: string) => Promise<void>) => {
    const path = await choose?.();
    if (path) await use(path);
  };
  // Elsewhere no sandbox keeps commands from reading.
  const isConfined = platform?.os === 'mac' && isHere;
  // The list of readable folders is sent whole at each change. The Set keeps a folder picked twice
  // from being listed twice: ['/a', '/b'] plus '/a' stays ['/a', '/b']. That also keeps the paths
  // unique as row keys.
  return (
    <>
      <Section title={tx('工作文件夹')} note={tx('它在这里读写文件，不用问你。')}>
        <Row label={<code className="bot-path">{workspace}</code>}>
          {choose && (
            <button type="button" className="btn s" onClick={() => void ask((path) => set({ workspace: path }))}>
              {tx('换一个…')}
            </button>
          )}
        </Row>
      </Section>
      {isConfined && (
        <Section title={tx('命令还能读的文件夹')}>
          {extraRead.map((path) => (
            <Row key={path} label={<code className="bot-path">{path}</code>}>
              <button
                type="button"
                className="btn s"
                onClick={() => void set({ extraRead: extraRead.filter((one) => one !== path) })}
              >
                {tx('移除')}
              </button>
            </Row>
          ))}
          {choose && (
            <Row label={tx('别的文件夹')}>
              <button
                type="button"
                className="btn s"
                onClick={() => void ask((path) => set({ extraRead: [...new Set([...extraRead, path])] }))}
              >
                {tx('选择文件夹…')}
              </button>
            </Row>
          )}
        </Section>
      )}
    </>
  );
}

export function SettingsTab({ entry }: { entry: BotListEntry }) {
  const { bot, mine } = entry;
  // A local copy, because the entry may come without a config and because replies to set have to
  // show up here.
  const [config, setConfig] = useState(entry.config);
  const { models: available, defaultModel, defaultEffort } = useBotModels(bot.id);
  const mayChange = useMayDo('approve');
  // The three rows for screen, phone and programs depend on what the bot's host lists in caps.
  // While the host is unknown the result is undefined and the row stays hidden.
  const hasScreens = useBotsStore((bots) => hostOf(bots, bot.id)?.caps.includes('screens-v1'));
  const operatesPhones = useBotsStore((bots) => hostOf(bots, bot.id)?.caps.includes('phone-v1'));
  const operatesPrograms = useBotsStore((bots) => hostOf(bots, bot.id)?.caps.includes('desktop-v1'));
  // A config in the entry replaces the local one whenever it changes. Without one it is loaded by
  // bot id, and an empty reply leaves the state as it is.
  useEffect(() => {
    if (entry.config) setConfig(entry.config);
    else void tryBots('bots.config.get', { id: bot.id }).then((loaded) => loaded && setConfig(loaded));
  }, [entry.config, bot.id]);
  // The reply is not used: name, label and avatar are drawn from entry.bot and change when a new
  // entry comes in.
  const update = (patch: BotPatch) => void tryBots('bots.update', { id: bot.id, patch });
  // The cast is there because Partial<BotConfig> has no room for the null that takes a setting
  // away. Without a reply the local config stays, and the controls go on showing the old value.
  const set = async (patch: ConfigPatch) => {
    const next = await tryBots('bots.config.set', { id: bot.id, patch: patch as Partial<BotConfig> });
    if (next) setConfig(next);
  };
  // Turns a model reference into a string the picker can compare, with '' for none. JSON keeps the
  // two parts apart whatever characters they hold: provider 'x' and model 'y/z' become
  // ["x","y/z"], which refOf takes apart again.
  const refText = (ref: BotConfig['model']) => (ref ? JSON.stringify([ref.provider, ref.model]) : '');
  const chosen = refText(config?.model);
  const models = modelGroups(available).flatMap(([group, members]) =>
    members.map(({ provider, id, name }) => ({ value: JSON.stringify([provider, id]), label: name, group })),
  );
  // A chosen model that is no longer on offer gets an option of its own, labelled with its bare
  // id, so the picker can still show it. A non-empty chosen proves that config.model is set, hence
  // the assertions.
  if (chosen && !models.some(({ value }) => value === chosen))
    models.push({ value: chosen, label: config!.model!.model, group: config!.model!.provider });
  // The way back from refText. The empty option becomes null, which removes the setting so that
  // the default applies again.
  const refOf = (value: string) => {
    if (!value) return null;
    const [provider, model] = JSON.parse(value) as [string, string];
    return { provider, model };
  };
  const own = available.find(({ provider, id }) => JSON.stringify([provider, id]) === chosen);
  // With no model chosen the levels are those of the default. A chosen model that is not available
  // has none, and the effort row disappears.
  const levels = (chosen ? own : defaultModel)?.levels ?? [];
  const followed = (name?: string) => (name ? tx('跟随 Zarize（{name}）', { name }) : tx('跟随 Zarize'));
  // The default effort is named only while the default model is followed too; with a chosen model
  // the option just says that it follows.
  const followedEffort = chosen || !defaultEffort ? undefined : effortLabel(defaultEffort);
  // A missing entry has two meanings below: web, widget and screen count as on unless false,
  // desktop and phone as off unless true. So {} shows web on and phone off. Each switch sends the
  // whole object with its one key replaced, which keeps the other keys.
  const tools = config?.tools ?? {};
  // Picking another model also sends effort: null, since levels belong to a model. An effort the
  // current levels do not contain is shown as the empty, following option.
  return (
    <fieldset className="bot-settings" disabled={!mine || !mayChange}>
      {mine && <ApproversNote />}
      <Section title={tx('名片')}>
        <Row label={tx('名字')}>
          <InlineTextInput
            label={tx('名字')}
            value={bot.name}
            maxLength={BOT_MAX.name}
            required
            onSave={(name) => update({ name })}
          />
        </Row>
        <Row label={tx('一句话介绍')}>
          <InlineTextInput
            label={tx('一句话介绍')}
            value={bot.label ?? ''}
            maxLength={100}
            onSave={(label) => update({ label })}
          />
        </Row>
        <AvatarPicker
          {...bot.avatar}
          size={28}
          onShape={(shape) => update({ avatar: { ...bot.avatar, shape } })}
          onColor={(color) => update({ avatar: { ...bot.avatar, color } })}
        />
      </Section>
      {config && (
        <>
          <Section title={tx('权限')} note={permNotes[permissionsOf(config)]()}>
            <PermissionsRow
              label={tx('什么时候问你')}
              config={config}
              onChange={(permissions) => void set(inAllWords({ permissions }))}
            />
            <SwitchRow
              label={tx('可以看网页')}
              checked={tools.web !== false}
              onChange={(web) => void set({ tools: { ...tools, web } })}
            />
            <SwitchRow
              label={tx('可以在回答里放图表和组件')}
              checked={tools.widget !== false}
              onChange={(widget) => void set({ tools: { ...tools, widget } })}
            />
            {hasScreens && (
              <SwitchRow
                label={tx('有自己的浏览器屏幕')}
                checked={tools.screen !== false}
                onChange={(screen) => void set({ tools: { ...tools, screen } })}
              />
            )}
            {operatesPrograms && (
              <SwitchRow
                label={tx('可以操作电脑上的应用')}
                checked={tools.desktop === true}
                onChange={(desktop) => void set({ tools: { ...tools, desktop } })}
              />
            )}
            {operatesPhones && (
              <SwitchRow
                label={tx('可以操作连着的手机')}
                checked={tools.phone === true}
                onChange={(phone) => void set({ tools: { ...tools, phone } })}
              />
            )}
            <ConnectorRows botId={bot.id} tools={tools} onChange={(next) => void set({ tools: next })} />
          </Section>
          <Section title={tx('模型')}>
            <PickerRow
              label={tx('模型')}
              value={chosen}
              options={[{ value: '', label: followed(defaultModel?.name) }, ...models]}
              onChange={(value) => void set({ model: refOf(value), effort: null })}
            />
            {levels.length > 0 && (
              <PickerRow
                label={tx('推理强度')}
                value={levels.find((level) => level === config.effort) ?? ''}
                options={[
                  { value: '', label: followed(followedEffort) },
                  ...levels.map((level) => ({ value: level as string, label: effortLabel(level) })),
                ]}
                onChange={(effort) => void set({ effort: effort || null })}
              />
            )}
            <PickerRow
              label={tx('你不在时用的模型')}
              value={refText(config.unattendedModel)}
              options={[{ value: '', label: tx('同一个') }, ...models]}
              onChange={(value) => void set({ unattendedModel: refOf(value) })}
            />
          </Section>
          <Section title={tx('通知')}>
            <PickerRow
              label={tx('什么时候通知你')}
              value={config.notify}
              options={[
                { value: 'all', label: tx('有结果和要你回答时') },
                { value: 'needs-you', label: tx('只在要你回答时') },
                { value: 'off', label: tx('不通知') },
              ]}
              onChange={(notify) => void set({ notify })}
            />
          </Section>
          <FoldersSection config={config} set={set} />
        </>
      )}
    </fieldset>
  );
}
