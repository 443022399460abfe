/*
 * Offers the composer's controls for the model, its reasoning effort and its context limits. The
 * choices live in the session and are written with `setChatOptions`; the AI status supplies the
 * available models and the defaults. An undefined option means "use the default", so the pickers
 * show the automatic model or usual effort in its place. `useChatModel` settles which model
 * counts, and the menu, the cap and the effort levels all follow from it.
 */
import type { AvailableModel, ModelRef } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Settings } from 'lucide-react';
import { Fragment, useState } from 'react';
import { isSendKey, openSettings } from '../../frame/app/index.ts';
import { Segments } from '../../kit/controls/index.ts';
import { setChatOptions, useSession } from '../chat/index.ts';
import { effortLabel, findModel, modelGroups, notePickedModel, useAiStatus } from '../models/index.ts';
import { compactNumber, ctxCapOf } from '../thread/index.ts';
import { Dial, DialItem } from './Dial.tsx';
import { EffortDial } from './EffortDial.tsx';

/** From so many models on, the menu has a field to search them. */
const SEARCH_FROM = 9;
const CONTEXT_CAPS = [32_000, 100_000, 200_000, 400_000];

const refOf = ({ provider, id }: AvailableModel): ModelRef => ({ provider, model: id });

/**
 * The model set for agents goes first, then the one for chats. Undefined until the status has
 * arrived or when neither is found.
 */
function useAutomaticModel(): AvailableModel | undefined {
  const status = useAiStatus();
  return findModel(status, status?.effective.agent ?? status?.effective.chat ?? undefined);
}

/** The model that answers in a conversation: its own, else the automatic one. */
export function useChatModel(key: string): AvailableModel | undefined {
  const status = useAiStatus();
  const chosen = useSession(key, (session) => session.model);
  const automatic = useAutomaticModel();
  // A chosen model that cannot be found gives undefined, not the automatic one, so that
  // `ModelPicker` can show it as gone.
  return chosen ? findModel(status, chosen) : automatic;
}

/**
 * Choosing the option with the empty value clears the cap, as `Number('')` is 0 and becomes
 * undefined. A session with `music` is not offered that option.
 */
function ContextCap({ sessionKey }: { sessionKey: string }) {
  const cap = useSession(sessionKey, ctxCapOf);
  const isSong = useSession(sessionKey, ({ music }) => music !== undefined);
  const window = useChatModel(sessionKey)?.contextWindow ?? 0;
  // Only caps below the window make a difference: a window of 200,000 offers 32,000 and 100,000.
  // The present cap stays listed even when it is too large for this model, so the choice in force
  // remains visible. An unknown window counts as 0.
  const caps = CONTEXT_CAPS.filter((each) => each < window || each === cap);
  if (caps.length === 0) return null;
  return (
    <div className="dial-setting" title={tx('对话接近上限时会被压缩。上限越低，每次请求越便宜。')}>
      <span>{tx('上下文上限')}</span>
      <Segments
        label={tx('上下文上限')}
        value={String(cap ?? '')}
        options={[
          ...caps.map((each) => ({ value: String(each), label: compactNumber(each) })),
          ...(isSong ? [] : [{ value: '', label: tx('不限') }]),
        ]}
        onChange={(value) => void setChatOptions(sessionKey, { ctxCap: Number(value) || undefined })}
      />
    </div>
  );
}

/**
 * Switching off stores undefined instead of false, which returns the session to its default. The
 * switch is absent for the engine "harness" and for sessions with either of the two bot flags.
 */
function TieredSwitch({ sessionKey }: { sessionKey: string }) {
  const on = useSession(sessionKey, (session) => session.tiered === true);
  const offered = useSession(
    sessionKey,
    ({ engine, botEditOnly, botReadOnly }) => engine !== 'harness' && !botEditOnly && !botReadOnly,
  );
  if (!offered) return null;
  return (
    <label className="dial-setting" title={tx('把较早的内容一层层折成摘要。原文都还在，模型可以检索和展开。')}>
      <span>{tx('分层压缩')}</span>
      <input
        type="checkbox"
        role="switch"
        className="switch"
        checked={on}
        aria-checked={on}
        onChange={() => void setChatOptions(sessionKey, { tiered: on ? undefined : true })}
      />
    </label>
  );
}

function ModelMenu({ sessionKey, close }: { sessionKey: string; close: () => void }) {
  const status = useAiStatus();
  const automatic = useAutomaticModel();
  const chosen = useSession(sessionKey, (session) => session.model);
  const effort = useSession(sessionKey, (session) => session.effort);
  const [query, setQuery] = useState('');
  const models = status?.available ?? [];
  // An empty query splits into one empty word, which every text contains, so all models are found.
  // Otherwise each word must occur somewhere in name, id or group, in any order.
  const words = query.toLowerCase().split(/\s+/);
  const found = models.filter(({ name, id, group }) =>
    words.every((word) => `${name} ${id} ${group}`.toLowerCase().includes(word)),
  );
  const tiers = (
    [
      ['small', tx('小模型')],
      ['large', tx('大模型')],
      ['max', tx('最强模型')],
    ] as const
  ).flatMap(([id, label]) => {
    const tier = status?.settings.agentTiers?.[id];
    const model = findModel(status, tier?.model);
    // A tier whose model is not found drops out of the menu.
    return model ? [{ label, model, effort: tier?.effort }] : [];
  });

  // Sets model and effort together. `wanted` falls back to the session's effort, also when a tier
  // passes undefined because it names none.
  const choose = (model: AvailableModel | undefined, wanted = effort) => {
    close();
    const ref = model && refOf(model);
    notePickedModel(ref);
    // No model means the automatic one, so its levels decide. An effort the new model does not
    // have is cleared: "high" does not survive a change to a model that offers only "low".
    const offered = (model ?? automatic)?.levels.some((level) => level === wanted);
    void setChatOptions(sessionKey, { model: ref, effort: offered ? wanted : undefined });
  };

  return (
    <>
      {models.length >= SEARCH_FROM && (
        <input
          className="text-input dial-search"
          placeholder={tx('搜索模型')}
          aria-label={tx('搜索模型')}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
          onKeyDown={(event) => {
            // Enter picks only after something was typed, so it cannot replace the automatic
            // choice by accident, and does nothing when no model matches.
            if (!isSendKey(event) || !query || !found[0]) return;
            event.preventDefault();
            choose(found[0]);
          }}
        />
      )}
      <div className="dial-list">
        {query === '' && automatic && (
          <DialItem label={tx('自动')} aside={automatic.name} checked={!chosen} onPick={() => choose(undefined)} />
        )}
        {query === '' &&
          tiers.map(({ label, model, effort }) => (
            <DialItem
              key={label}
              label={label}
              aside={model.name}
              checked={false}
              onPick={() => choose(model, effort)}
            />
          ))}
        {modelGroups(found).map(([group, members]) => (
          <Fragment key={group}>
            <div className="menu-heading">{group}</div>
            {members.map((model) => (
              <DialItem
                key={`${model.provider}/${model.id}`}
                label={model.name}
                aside={model.contextWindow ? compactNumber(model.contextWindow) : undefined}
                checked={chosen?.provider === model.provider && chosen.model === model.id}
                onPick={() => choose(model)}
              />
            ))}
          </Fragment>
        ))}
        {found.length === 0 && <p className="dial-none">{query ? tx('没有匹配的模型') : tx('还没有可用的模型')}</p>}
      </div>
      <hr className="menu-sep" />
      <ContextCap sessionKey={sessionKey} />
      <TieredSwitch sessionKey={sessionKey} />
      <DialItem
        icon={Settings}
        label={tx('管理模型…')}
        onPick={() => {
          // The menu closes first, so it does not stay open over the settings.
          close();
          openSettings('ai');
        }}
      />
    </>
  );
}

export function ModelPicker({ sessionKey }: { sessionKey: string }) {
  const known = useAiStatus() !== undefined;
  const chosen = useSession(sessionKey, (session) => session.model);
  const model = useChatModel(sessionKey);
  // Waits for the status: until then no model can be found, and each chosen one would look gone.
  const gone = known && chosen !== undefined && !model;
  return (
    <Dial
      name={tx('模型')}
      value={model?.name ?? chosen?.model ?? tx('选择模型')}
      detail={gone ? tx('这个模型现在用不了') : undefined}
      className={gone ? 'model-dial gone' : 'model-dial'}
    >
      {(close) => <ModelMenu sessionKey={sessionKey} close={close} />}
    </Dial>
  );
}

export function EffortPicker({ sessionKey }: { sessionKey: string }) {
  const settings = useAiStatus()?.settings;
  const levels = useChatModel(sessionKey)?.levels ?? [];
  const effort = useSession(sessionKey, (session) => session.effort);
  // An effort the present model lacks counts as not chosen, and the default entry is marked
  // instead.
  const chosen = levels.find((level) => level === effort);
  // The chat effort is used only when no agent effort is set, not when the model lacks the agent's
  // level.
  const usual = levels.find((level) => level === (settings?.agentEffort ?? settings?.chatEffort));
  // The dial names the usual level when none is chosen, while `chosen` stays undefined, so the
  // menu still marks the default entry and shows the usual level beside it.
  const shown = chosen ?? usual;
  return (
    <EffortDial
      levels={levels}
      chosen={chosen}
      value={shown ? effortLabel(shown) : tx('默认')}
      more={(level) => (!level && usual ? { aside: effortLabel(usual) } : undefined)}
      onPick={(level) => void setChatOptions(sessionKey, { effort: level })}
    />
  );
}
