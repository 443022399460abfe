/*
 * Loads the AI status from the shared store and builds the model page from it: providers, a model
 * for each task and the agent tiers. Both model sections reuse `ModelRow` and differ in how they
 * store a choice. Each task has its own settings fields, while the tiers sit together in one
 * object that is rewritten as a whole. Changes go out through `changeAiSettings`, and the rows
 * keep showing what `status` holds.
 */
import './models.css';

import type { AgentTier, AiStatus, ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { Row, Section } from '../../kit/controls/index.ts';
import { findModel } from './choices.ts';
import { ModelRow } from './ModelRow.tsx';
import { ProvidersSection } from './ProvidersSection.tsx';
import { changeAiSettings, loadModels, modelService, useModels } from './store.ts';

const test = async (model: ModelRef) => (await modelService()?.test(model)) ?? '';

function RolesSection({ status }: { status: AiStatus }) {
  const { settings, effective, available } = status;
  // `effortField` names the setting that holds a role's effort. Where it is undefined, `ModelRow`
  // gets no `onEffort` and offers none.
  const roles = [
    { role: 'chat', label: tx('对话模型'), note: tx('一般的问答和生成'), effortField: 'chatEffort' },
    { role: 'agent', label: tx('智能体模型'), note: tx('Zarize 和阅读助手'), effortField: 'agentEffort' },
    { role: 'ocr', label: tx('识图模型'), note: tx('识别摘录、整理目录'), effortField: undefined },
    { role: 'translate', label: tx('翻译模型'), note: tx('翻译文字和页面'), effortField: undefined },
  ] as const;
  return (
    <Section title={tx('各项任务用的模型')}>
      {roles.map(({ role, label, note, effortField }) => {
        // Looked up only while the role has no model of its own, to name the one that the
        // automatic choice comes down to. If none is found, `ModelRow` uses its plain label.
        // Clearing a model or an effort is sent as null. For `ocr` only models with vision are
        // offered, so a stored one without it appears as unavailable.
        const automatic = settings[role] ? undefined : findModel(status, effective[role]);
        return (
          <ModelRow
            key={role}
            label={label}
            note={note}
            value={settings[role]}
            effective={effective[role]}
            options={role === 'ocr' ? available.filter(({ vision }) => vision) : available}
            emptyLabel={automatic && tx('自动（{name}）', { name: automatic.name })}
            effort={effortField && settings[effortField]}
            onChange={(model) => void changeAiSettings({ [role]: model ?? null })}
            onEffort={effortField && ((level) => void changeAiSettings({ [effortField]: level ?? null }))}
            onTest={test}
          />
        );
      })}
    </Section>
  );
}

function TiersSection({ status }: { status: AiStatus }) {
  const chosen = status.settings.agentTiers ?? {};
  const tiers = [
    ['small', tx('小模型')],
    ['large', tx('大模型')],
    ['max', tx('最强模型')],
  ] as const;
  // Model and effort are stored together, so each handler passes the present value of the other
  // along. An effort thus outlives a change of model, even if the new model doesn't offer that
  // level.
  function setTier(tier: AgentTier, model?: ModelRef, effort?: ThinkingLevel): void {
    // Takes the tier out of a copy and leaves `chosen` as it is. With small and large set,
    // clearing large sends just small; sending the tier alone would leave the others out of the
    // object.
    const { [tier]: _former, ...others } = chosen;
    void changeAiSettings({ agentTiers: model ? { ...others, [tier]: { model, effort } } : others });
  }
  return (
    <Section title={tx('智能体档位')} note={tx('设好的档位排在对话的模型菜单最前面。小模型也用来审查自动批准的操作。')}>
      {tiers.map(([tier, label]) => (
        <ModelRow
          key={tier}
          label={label}
          value={chosen[tier]?.model}
          options={status.available}
          emptyLabel={tx('不设置')}
          effort={chosen[tier]?.effort}
          onChange={(model) => setTier(tier, model, chosen[tier]?.effort)}
          onEffort={(level) => setTier(tier, chosen[tier]?.model, level)}
          onTest={test}
        />
      ))}
    </Section>
  );
}

export default function ModelSettings() {
  const status = useModels((state) => state.status);
  const error = useModels((state) => state.error);
  // `void` makes the effect return undefined, since React would take any other return value for a
  // cleanup function.
  useEffect(() => void loadModels(), []);
  // Checked before the status, so an error hides the sections even when an earlier status is still
  // in the store.
  if (error) {
    return (
      <Section title={tx('服务商')}>
        <Row label={<span role="alert">{error}</span>}>
          <button type="button" className="btn s" onClick={() => void loadModels()}>
            {tx('重试')}
          </button>
        </Row>
      </Section>
    );
  }
  if (!status) return <div aria-busy="true" />;
  return (
    <>
      <ProvidersSection status={status} />
      <RolesSection status={status} />
      <TiersSection status={status} />
    </>
  );
}
