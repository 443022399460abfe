// The paths that hold secrets: kept out of checkpoints and diffs, and asked about before any agent reads them.

const SECRET_NAMES = [
  /^\.env(?:\.|$)/,
  /\.(?:pem|key|p12|pfx|jks|keystore)(?:\.(?:bak|txt|old|orig|backup))?$/,
  /\.(?:ppk|asc|gpg|p8|credentials|tfvars|tfvars\.json|sqlite3?|kdbx)$/,
  /^id_(?:rsa|dsa|ecdsa|ed25519)\.|_(?:rsa|dsa|ecdsa|ed25519)$/,
  /^\.?credentials(?:\.|$)|\.tfstate(?:\.|$)|^kubeconfig/,
  /^\.(?:netrc|npmrc|pypirc|pgpass|git-credentials|envrc|htpasswd|dockercfg|boto|vault-token)$/,
  /^(?:google-services\.json|googleservice-info\.plist|wallet\.dat)$/,
  /^(?=.*\.json$)(?:service[-_]account|client[-_]secret|.*-adminsdk-)/s,
  /^(?=.*\.(?:txt|json|ya?ml|toml|ini|conf|cfg|env|bak)$)(?:.*[-_.])?(?:secrets?|tokens?|api[-_]?keys?|passwords?|passwd)[-_.]/s,
];
/** Where the shells keep their sign-ins. */
const SIGN_IN = /(?:^|[\\/])\.(?:codex|pi[\\/]agent)[\\/]auth\.json$|(?:^|[\\/])\.gemini[\\/]oauth_creds\.json$/i;
/** Templates, source code and the colours of a design. */
const HARMLESS =
  /^\.env\.(?:example|sample|template|dist|defaults)$|^[^.].*\.(?:[cm]?[jt]sx?|py|go|rs|rb|java|kt|swift|c|cc|cpp|h|hpp|cs|php|vue|svelte|scala|exs?)$|^design[-_.]tokens?\./;
const FOLDER = /^\.(?:aws|ssh|gnupg|kube|docker|azure|gh|vault|terraform)$/i;
const CONFIG_FOLDER = /^(?:gcloud|gh|rclone|hub|doctl|op|glab)$/i;
const SAMPLES = [
  ...['.env', '.env.local', '.env.production', 'id_rsa', 'id_ed25519', 'server.pem', 'private.key', 'credentials'],
  ...['.netrc', '.npmrc', '.aws', '.ssh', '.gnupg', 'secrets.json'],
];

let extra: { pattern: RegExp; isFolder: boolean }[] = [];

const segmentsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);
const isConfigFolder = (segments: string[], at: number) =>
  segments[at - 1] === '.config' && CONFIG_FOLDER.test(segments[at]!);

/** A run of stars becomes one: many of them would take seconds to match. */
function globPattern(glob: string, pieces: RegExp): RegExp {
  const source = glob.replace(pieces, (piece) => {
    if (piece[0] === '*') return '.*';
    if (piece === '?') return '.';
    return piece.length > 1 ? piece.replace(/^\[!/, '[^') : `\\${piece}`;
  });
  return new RegExp(`^${source}$`, 'is');
}

/** The user's own entries. One that ends with a slash names a folder. */
export function setExtraProtected(lines: string[]): void {
  const entries = lines.map((line) => line.trim()).filter(Boolean);
  extra = entries
    .slice(0, 200)
    .map((entry) => ({ pattern: globPattern(entry.replace(/\/$/, ''), /\*+|\W/g), isFolder: entry.endsWith('/') }));
}

const isExtra = (segments: string[]) =>
  extra.some(({ pattern, isFolder }) =>
    (isFolder ? segments.slice(0, -1) : segments).some((segment) => pattern.test(segment)),
  );

export function isSecretPath(path: string): boolean {
  const segments = segmentsOf(path);
  const folders = segments.slice(0, -1);
  const name = segments.at(-1)?.toLowerCase() ?? '';
  if (HARMLESS.test(name)) return isExtra(segments);
  return (
    SECRET_NAMES.some((form) => form.test(name)) ||
    SIGN_IN.test(path) ||
    folders.some((folder, at) => FOLDER.test(folder) || isConfigFolder(segments, at + 1)) ||
    isExtra(segments)
  );
}

/** For tools that read all that lies below a folder. */
export function isSecretDirSelf(path: string): boolean {
  const segments = segmentsOf(path);
  return FOLDER.test(segments.at(-1) ?? '') || isConfigFolder(segments, segments.length - 1);
}

/** Whether a word of a command holds a wildcard that aims at a secret file; `*` alone does not. */
export function globMatchesSecret(word: string): boolean {
  const part = word.split(/[\\/]/).at(-1)!;
  if (part.length > 64 || !/[*?[]/.test(part)) return false;
  if (part.replace(/[*?.[\]]/g, '').length < 2 && !/^\.[a-z]/i.test(part)) return false;
  try {
    const pattern = globPattern(part, /\*+|\[[^\]]+\]|\W/g);
    return SAMPLES.some((name) => pattern.test(name));
  } catch {
    return false;
  }
}
