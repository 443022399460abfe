/*
 * Turns what is known of a shell, its login and its settings into short translated texts. Marks
 * are built as lists with gaps, where a condition that does not hold leaves a falsy entry that is
 * filtered out at the end; refusals work the same way. The last two functions convert environment
 * variables between the text of an input field and a record.
 */
import type { CatalogShell, KvLogin, KvSettingsReject, ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export interface Mark {
  text: string;
  tone?: 'good' | 'warn' | 'bad';
}

/**
 * The catalog's own wording for a state wins over the usual one, but the tone depends on the state
 * alone. A missing shell gets no tone, as it is not a fault.
 */
export function stateMark({ stateText }: CatalogShell, { state }: ShellInfo): Mark {
  const usual = {
    ok: tx('可以使用'),
    missing: tx('未找到'),
    old: tx('版本太旧，请更新'),
    broken: tx('找到了，但运行不起来'),
    noacp: tx('不支持 ACP，请更新'),
  };
  const own = stateText?.[state];
  return {
    text: own ? tx(own) : usual[state],
    tone: state === 'ok' ? 'good' : state === 'missing' ? undefined : 'bad',
  };
}

/**
 * Any other login state gives undefined, which `marksOf` drops.
 */
function loginMark({ state, plan, gateway }: KvLogin): Mark | undefined {
  if (state === 'in') return { text: plan ? `${tx('已登录')} · ${plan}` : tx('已登录') };
  if (state === 'out') return { text: tx('还没有登录'), tone: 'warn' };
  if (state === 'gateway') return { text: gateway ? tx('经由 {host}', { host: gateway }) : tx('经由别的服务商') };
}

/** All that is said of a shell in its row, the state first. */
export function marksOf(shell: CatalogShell, info: ShellInfo, login?: KvLogin): Mark[] {
  const { state, tested, broken, recommended, badges = [] } = info;
  const marks: (Mark | false | '' | undefined)[] = [
    stateMark(shell, info),
    broken && { text: tx('这个版本有已知问题'), tone: 'bad' },
    state === 'ok' && !tested && { text: tx('这个版本未经测试'), tone: 'warn' },
    recommended && { text: tx('推荐 {version}', { version: recommended }) },
    state === 'ok' && login && loginMark(login),
    ...badges.map((badge) => shell.badgeText?.[badge]).map((text) => text && { text: tx(text) }),
  ];
  return marks.filter((mark) => typeof mark === 'object');
}

/**
 * Gives at most four messages in a fixed order: one for each path, and one for each group of
 * variable names.
 */
export function settingsRejectMessages(rejected: KvSettingsReject[]): string[] {
  function ofPath(field: KvSettingsReject['field'], missing: string) {
    const reason = rejected.find((reject) => reject.field === field)?.reason;
    // Without a refusal for the field this is undefined; any reason other than `invalid` gets the
    // `missing` text.
    return reason && (reason === 'invalid' ? tx('请填完整路径（绝对路径）') : missing);
  }
  // The prefix puts `secret` and `secret_value` in one group and all other reasons in the other.
  // An empty group joins to an empty string and so yields no message.
  const namesOf = (secret: boolean) =>
    rejected
      .filter(({ field, reason }) => field === 'env' && reason.startsWith('secret') === secret)
      .map(({ name }) => name)
      .join(tx('、'));
  const [secrets, others] = [namesOf(true), namesOf(false)];
  return [
    ofPath('bin', tx('找不到这个文件，或它不能运行')),
    ofPath('configDir', tx('这个文件夹不存在')),
    secrets && tx('{names} 没有保存：名字像令牌或密钥，请在外壳自己的环境或终端里设置', { names: secrets }),
    others && tx('{names} 没有保存：不允许或格式不对', { names: others }),
  ].filter((message): message is string => Boolean(message));
}

/** One `NAME=value` a line; comments and other lines are passed over. */
export const parseEnvText = (text: string): Record<string, string> =>
  Object.fromEntries(
    text.split('\n').flatMap((line) => {
      // The name may not start with `#` or `=` and ends at the first `=`, so `B = two=2` gives `B`
      // and `two=2`. A line that does not match leaves `name` undefined.
      const [, name, value = ''] = /^([^#=][^=]*)=(.*)$/s.exec(line.trim()) ?? [];
      return name ? [[name.trim(), value.trim()]] : [];
    }),
  );

/**
 * The reverse of `parseEnvText`; no variables give an empty text.
 */
export const envText = (env: Record<string, string> = {}): string =>
  Object.entries(env)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');
