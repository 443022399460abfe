import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import { noModel } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { localPrepare, prepareLocal } from '../local-models/index.ts';
import { aiModels, type ChatModel } from '../models/index.ts';
import { withAnswerRoom } from './answer-room.ts';
import { proxyRoute, SUBSCRIPTION_MARK } from './proxy.ts';

/** What Pi is started with in place of the real credential. */
export interface Auth {
  key: string;
  baseUrl: string;
}

async function proAuth(model: ChatModel) {
  const { apiKey: key, baseUrl, headers } = (await (await aiModels()).getAuth(model))?.auth ?? {};
  if (!key) throw noModel();
  return { key, baseUrl, headers };
}

/** All conversations share a route, as they share the file that holds its address. */
const SHARED = 'storm';

const openRoute = (model: ChatModel, upstream = model.baseUrl, oat = false, scope = SHARED): Promise<Auth> =>
  proxyRoute(`${scope}|${model.provider}|${upstream}`, {
    ...{ upstream, oat },
    auth: () => proAuth(model),
    prepare: model.provider === LOCAL_PROVIDER ? localPrepare(model.id) : undefined,
    async adapt(body, path) {
      const models = await aiModels();
      return withAnswerRoom(body, path, (id) => models.getModel(model.provider, id));
    },
  });

export async function piRoute(model: ChatModel, scope?: string): Promise<Auth> {
  await prepareLocal(model);
  const { key, baseUrl } = await proAuth(model);
  return openRoute(model, baseUrl || undefined, key.includes(SUBSCRIPTION_MARK), scope);
}

/** Nothing is loaded or looked up before a request comes. Undefined for a model that is no longer there. */
export async function piRouteLater(provider: string, id: string) {
  const model = (await aiModels()).getModel(provider, id);
  return model && { model, auth: await openRoute(model) };
}

/** Behind the proxy Pi can't recognize a ChatGPT sign-in, so it is told what that back end refuses. */
export function modelCompat(provider: string, subscription: boolean, compat: object = {}): object {
  if (provider !== 'openai' || !subscription) return compat;
  const refused = ['MaxOutputTokens', 'LongCacheRetention', 'ExplicitPromptCacheMode', 'MidConvoEffort'];
  return { ...compat, ...Object.fromEntries(refused.map((name) => [`supports${name}`, false])) };
}

export const claudeBillingError = (message: string): string =>
  /extra usage/i.test(message)
    ? tx(
        'Anthropic 把这次请求算作第三方应用，走 Extra usage，不占订阅额度，现在余额不够。到 claude.ai/settings/usage 添加额度，或者换别家的模型、用 Claude API key。',
      )
    : message;
