/** Signing in and proving to be human fail without these. */
export const LOGIN_EXCEPTIONS = [
  ...['x.com/i/api/1.1/jot', 'twitter.com/i/api/1.1/jot', 'api.x.com/1.1/jot', 'api.twitter.com/1.1/jot'],
  ...['arkoselabs.com', 'funcaptcha.com', 'castle.io', 'accounts.google.com', 'appleid.apple.com'],
  ...['appleid.cdn-apple.com', 'google.com/recaptcha', 'gstatic.com/recaptcha', 'recaptcha.net', 'hcaptcha.com'],
  'challenges.cloudflare.com',
].map((place) => `@@||${place}^`);
