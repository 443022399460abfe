import type { AiSettings, ModelKind, ModelRef } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LOCAL_PROVIDER } from '../local-host/index.ts';
import { type ChatModel, callsTools, MOCK_PROVIDER } from './vendors.ts';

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

/** Whole words: each "gemini" holds a "mini". */
const SMALL = /\b(?:luna|mini|flash|haiku|lite|small)\b/i;
const SMALLEST = /\blite\b/i;
const STRONG = /sol|opus|sonnet|pro\b|argon|carbon|gpt-5\.5/i;

/** Where no price is known, none is lower. */
const priceOf = ({ cost }: ChatModel) => cost.input + cost.output || Number.POSITIVE_INFINITY;

function smallModel(models: readonly ChatModel[]): ChatModel | undefined {
  const small = models.filter(({ id }) => SMALL.test(id));
  const ofOneProvider = small.filter(({ provider }) => provider === small[0]?.provider);
  const byPrice = models.toSorted((a, b) => priceOf(a) - priceOf(b) || 0);
  return ofOneProvider.find(({ id }) => SMALLEST.test(id)) ?? small[0] ?? byPrice[0];
}

export function automaticChoice(kind: ModelKind, candidates: readonly ChatModel[], subscriptions: ReadonlySet<string>) {
  const remote = candidates.filter(
    (model) => model.provider !== LOCAL_PROVIDER && (kind === 'ocr' || callsTools(model)),
  );
  const included = remote.filter(({ provider }) => provider === 'openai' && subscriptions.has(provider));
  if (kind === 'ocr') return smallModel(included.filter(sees)) ?? smallModel(remote.filter(sees)) ?? remote[0];
  const [newest] = included
    .filter(({ id }) => /^gpt-[\d.]+-sol$/.test(id))
    .sort((a, b) => b.id.slice(0, -4).localeCompare(a.id.slice(0, -4), 'en', { numeric: true }));
  const seeing = remote.filter(sees);
  return newest ?? seeing.find(({ id }) => STRONG.test(id)) ?? seeing[0] ?? remote[0];
}

export function configured(ref: ModelRef | undefined, { available }: Offer): ChatModel | undefined {
  const model = available.find(isModel(ref));
  if (!model && ref?.provider === LOCAL_PROVIDER) throw new LocalModelMissing(ref.model);
  return model;
}

/** What a review shows was said to the agents' model, so without a choice of the user's their provider stays. */
function reviewer(offer: Offer): ChatModel | undefined {
  const chosen = configured(offer.settings.ocr, offer);
  const agent = pickFor('agent', offer);
  if (chosen || !agent) return chosen;
  const siblings = offer.available.filter(({ provider }) => provider === agent.provider);
  const small = automaticChoice('ocr', siblings, offer.subscriptions);
  if (!small || priceOf(small) > priceOf(agent)) return agent;
  // Where prices are not known, the name must tell.
  return priceOf(small) < priceOf(agent) || SMALL.test(small.id) ? small : agent;
}

export function pickFor(kind: ModelKind, offer: Offer): ChatModel | undefined {
  const { settings, available } = offer;
  const mock = available.find(({ provider }) => provider === MOCK_PROVIDER);
  if (mock) return mock;
  if (kind === 'review') return configured(settings.agentTiers?.small?.model, offer) ?? reviewer(offer);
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
