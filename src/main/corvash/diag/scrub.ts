import { homedir } from 'node:os';
import { withoutEscapes } from '@lumivane/core/text';
import { realOf } from '../../workspace/index.ts';
import { redactOutput } from '../secrets/index.ts';

const EMAIL = /(?<![\w.%+-])[\w.%+-]+@(?:[a-z\d-]+\.)+[a-z]{2,}\b/gi;
/** The shells' conversation ids. */
const UUID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi;

/** Detection reports real paths, and programs double the backslashes of a path that they quote. */
function homePattern(home: string): RegExp {
  const spellings = [realOf(home), home, home.replaceAll('\\', '/'), home.replaceAll('\\', '\\\\')].map((path) =>
    path.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&'),
  );
  return new RegExp(spellings.join('|'), /^(?:[a-z]:|\\\\)/i.test(home) ? 'gi' : 'g');
}

/** Without secrets, addresses, ids and the home folder. Cut a text only afterwards: half a secret is not recognised. */
export function scrub(text: string, home = homedir()): string {
  // A colour code ends in a letter, which would join the word behind it.
  const clean = redactOutput(withoutEscapes(text)).replace(EMAIL, '<email>').replace(UUID, '<id>');
  return home.length > 2 ? clean.replace(homePattern(home), '~') : clean;
}

const SECRET_FLAG =
  /^--?(?:session(?:-id)?|sid|resume|r|continue|prompt|message|(?:append-)?system-prompt|token|(?:api-?)?key|password|env|headers?)$/i;
const SECRET_KEY = /key|token|secret|passw|auth|env|header|cred/i;

const jsonMask = (text: string) => (/^\s*[{[]/.test(text) ? `<json ${text.length} chars>` : undefined);

function maskValue(arg: string, previous: string | undefined, home: string): string {
  const [, flag, value = ''] = /^(--[\w-]+)=(.*)$/s.exec(arg) ?? [];
  const mask = flag && (SECRET_FLAG.test(flag) ? '***' : jsonMask(value));
  if (mask) return `${flag}=${mask}`;
  const key = previous === '-c' && /^([\w.-]+)=/.exec(arg)?.[1];
  if (key && SECRET_KEY.test(key)) return `${key}=***`;
  return jsonMask(arg) ?? (arg.length > 200 ? `<${arg.length} chars>` : scrub(arg, home));
}

export function maskArgs(args: readonly string[], home = homedir()): string[] {
  let hideNext = false;
  return args.map((arg, at) => {
    // A flag that is itself hidden, as in `--continue --prompt TEXT`, still hides its value.
    const hidden = hideNext;
    hideNext = SECRET_FLAG.test(arg);
    return hidden ? '***' : maskValue(arg, args[at - 1], home);
  });
}
