/*
 * Decides whether two names mean the same program and whether a program is closed to agents.
 * `appBlocked` tests name and bundle id against lumivane itself first, then password keepers, then
 * apps for two-factor codes, and the first hit gives the message that comes back. Since `bare`
 * drops the ending before both comparing and blocking, `Foo.app` and `foo` are treated alike.
 */
import { mt } from '@lumivane/core/i18n';
import { quoted } from './errors.ts';

/**
 * One ending goes, after the outer spaces: ` 1Password 7.app ` becomes `1Password 7`.
 */
const bare = (name: string) => name.trim().replace(/\.(?:app|exe)$/i, '');

/** Under this key two spellings are one program. */
export const appKey = (name = ''): string => bare(name).toLowerCase();

/**
 * Two missing or blank names have equal keys but are not one program.
 */
export const sameApp = (one: string | undefined, other: string | undefined): boolean =>
  appKey(one) !== '' && appKey(one) === appKey(other);

/** Programs of these names keep passwords, in the languages in which systems call them so. */
const KEYCHAINS = new RegExp(
  `^(?:${[
    ...['钥匙串访问', '鑰匙圈存取', 'keychain access', 'キーチェーンアクセス', '키체인\\s*접근', 'acceso a llaveros'],
    ...["trousseau d['’]acc[eè]s", 'связка ключей', 'schlüsselbundverwaltung', '(?:acesso às|acesso as) chaves'],
    ...['acesso a porta-chaves', '密码', '密碼', 'passwords', 'パスワード', '암호', 'contraseñas', 'mots de passe'],
    ...['пароли', 'passwörter', 'senhas', 'palavras-passe', 'secrets', 'codebook'],
  ].join('|')})$`,
  'i',
);
/**
 * After the last word the id must end or go on with a dot: `com.apple.passwords.menu` matches,
 * `com.apple.passwordsync` does not.
 */
const KEYCHAIN_IDS = /^com\.apple\.(?:keychainaccess|passwords)(?:\.|$)/i;

/**
 * Found anywhere in a name or id, unlike `KEYCHAINS`, which must match the whole name. The
 * lookbehind keeps `Penpass` from matching through `enpass`.
 */
const PASSWORDS = new RegExp(
  [
    ...['1password', 'agilebits', 'onepassword', 'bitwarden', 'lastpass', 'dashlane', 'keepass', '(?<![a-z])enpass'],
    ...['nordpass', 'roboform', 'proton[ .]?pass', 'strongbox', 'macpass', 'keepersecurity', 'keeper password'],
    ...['sticky ?password', 'zoho ?vault', 'msecure', 'outercorner\\.secrets', 'password ?manager'],
    ...['passwort-?manager', 'gestionnaire de mots de passe', 'gestor de contraseñas', 'менеджер паролей'],
    ...['パスワードマネージャ', '密码管理器', '密碼管理器', '비밀번호\\s*관리자', 'gerenciador de senhas'],
  ].join('|'),
  'i',
);

/**
 * `aegis` is a hit only as the whole text, or `Aegisub` would be blocked too.
 */
const CODES = new RegExp(
  [
    ...['authenticator', 'authy', '2fas', 'twofas', 'raivo', 'otp ?auth', 'ente ?auth', 'io\\.ente\\.auth', 'freeotp'],
    ...['okta ?verify', 'duo ?mobile', 'duosecurity', 'yubioath', 'beemdevelopment\\.aegis', 'vip ?access', 'securid'],
    ...['fortitoken', 'winauth', '^(?:step ?two|aegis)$'],
  ].join('|'),
  'i',
);

const OWN = /^lumivane(?![a-z\d])/i;
const OWN_ID = /^app\.lumivane\.[\w.]/i;

/** Why no agent may read or operate a program; undefined when it may. */
export function appBlocked(name = '', bundle = ''): string | undefined {
  const [app, id] = [bare(name), bundle.trim()];
  // These patterns must stay without the `g` flag, with which `test` would remember its position
  // between calls.
  const either = (pattern: RegExp) => pattern.test(app) || pattern.test(id);
  if (either(OWN) || either(OWN_ID))
    return mt(
      '这是 lumivane 自己：用 app_ 开头的工具操作它（app_state、app_open……），不要用 desktop_ 工具点它的界面',
      'This is lumivane itself: operate it with the app_ tools (app_state, app_open, ...), not by clicking its UI with desktop_ tools',
    );
  const shown = quoted(app || id);
  if (KEYCHAINS.test(app) || either(KEYCHAIN_IDS) || either(PASSWORDS))
    return mt(
      `${shown}是管密码的应用，不让 AI 读取或操作；需要里面的东西，请用户自己去拿`,
      `${shown} manages passwords: AI may not read or operate it; ask the user to get what is needed from it themselves`,
    );
  if (either(CODES))
    return mt(
      `${shown}是管两步验证码的应用，不让 AI 读取或操作；要验证码，请用户自己去看`,
      `${shown} holds two-factor codes: AI may not read or operate it; ask the user to look up any code that is needed themselves`,
    );
  return undefined;
}
