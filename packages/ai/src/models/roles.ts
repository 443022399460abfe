import type { AiSettings, ModelKind, ModelRef } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LOCAL_PROVIDER } from '../local-host/index.ts';
import { type ChatModel, MOCK_PROVIDER } from './vendors.ts';

/** All that the choice of a model depends on. */
export interface Offer {
  settings: AiSettings;
  available: readonly ChatModel[];
  subscriptions: ReadonlySet<string>;
  /** Also finds models that are not available. */
  lookUp(ref: ModelRef): ChatModel | undefined;
}

/** What was meant for a model on this computer is never sent to another one unasked. */
export class LocalModelMissing extends Error {
  constructor(key: string) {
    super(tx('本地模型不见了：{key}', { key }));
  }
}

export const isModel = (ref: ModelRef | undefined) => (model: ChatModel) =>
  model.provider === ref?.provider && model.id === ref.model;

const sees = (model: ChatModel) => model.input.includes('image');

const FAST = /luna|mini|flash|haiku|lite|small/i;
const STRONG = /sol|opus|sonnet|pro\b|argon|carbon|gpt-5\.5/i;

export function automaticChoice(kind: ModelKind, candidates: readonly ChatModel[], subscriptions: ReadonlySet<string>) {
  const remote = candidates.filter(({ provider }) => provider !== LOCAL_PROVIDER);
  const [included] = remote
    .filter(({ provider, id }) => provider === 'openai' && subscriptions.has(provider) && /^gpt-[\d.]+-sol$/.test(id))
    .sort((a, b) => b.id.slice(0, -4).localeCompare(a.id.slice(0, -4), 'en', { numeric: true }));
  const seeing = remote.filter(sees);
  const wanted = kind === 'ocr' ? FAST : STRONG;
  return included ?? seeing.find(({ id }) => wanted.test(id)) ?? seeing[0] ?? remote[0];
}

export function configured(ref: ModelRef | undefined, { available }: Offer): ChatModel | undefined {
  const model = available.find(isModel(ref));
  if (!model && ref?.provider === LOCAL_PROVIDER) throw new LocalModelMissing(ref.model);
  return model;
}

export function pickFor(kind: ModelKind, offer: Offer): ChatModel | undefined {
  const { settings, available } = offer;
  const mock = available.find(({ provider }) => provider === MOCK_PROVIDER);
  if (mock) return mock;
  if (kind === 'review') return configured(settings.agentTiers?.small?.model, offer) ?? pickFor('agent', offer);
  const ref = settings[kind];
  if (!ref && kind === 'agent') return pickFor('chat', offer);
  if (!ref && kind === 'translate') return pickFor('ocr', offer) ?? pickFor('chat', offer);

  const candidates = kind === 'ocr' ? available.filter(sees) : available;
  const chosen = configured(ref, offer);
  if (chosen && (candidates.includes(chosen) || chosen.provider === LOCAL_PROVIDER)) return chosen;
  // Its provider's own error will say what is missing.
  if (ref && candidates.length === 0) return offer.lookUp(ref);
  return automaticChoice(kind, candidates, offer.subscriptions);
}
