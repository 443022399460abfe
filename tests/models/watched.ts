// Loaded before the application: prints which model libraries it loads and what it fetches, and answers as a vendor.
import { registerHooks } from 'node:module';

registerHooks({
  load(url, context, next) {
    if (/\/pi-ai\/|\/local-models\/(?!index)/.test(url)) console.log(`loads ${url}`);
    return next(url, context);
  },
});

globalThis.fetch = async (url, request) => {
  console.log(`fetches ${url}`);
  if (!String(url).endsWith('/oauth/token')) return new Response(null, { status: 404 });
  return String(request?.body).includes('right-code')
    ? Response.json({ access_token: 'made-up-access', refresh_token: 'made-up-refresh', expires_in: 3600 })
    : Response.json({ error: { message: 'Unknown code' } }, { status: 400 });
};
