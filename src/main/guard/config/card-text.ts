import { mt } from '@lumivane/core/i18n';

const MAX_LENGTH = 1500;
const MAX_EXTERNAL_LENGTH = 8000;

/** A call's arguments as its approval card shows them. An outside agent's get more room. */
export function argumentsText(args: object, external = false): string {
  const json = JSON.stringify(args, null, 2);
  const [limit, n] = [external ? MAX_EXTERNAL_LENGTH : MAX_LENGTH, json.length];
  if (n <= limit) return json;
  const rest = mt(`（共 ${n} 字，后面的没有显示）`, ` (${n} characters in total; the rest is not shown)`);
  return `${json.slice(0, limit)}\n…${external ? rest : ''}`;
}
