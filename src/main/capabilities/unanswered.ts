/**
 * What pages may ask for and nobody answers: features that are missing altogether by their name, single requests of
 * the others in full, since those are more likely forgotten.
 */
export function unanswered(asked: readonly string[], answered: ReadonlySet<string>): string[] {
  const features = Map.groupBy(asked, (channel) => channel.split(':')[0] as string);
  const lines: string[] = [];
  const missing: string[] = [];
  for (const [feature, channels] of features) {
    const open = channels.filter((channel) => !answered.has(channel));
    if (open.length === channels.length) missing.push(feature);
    else if (open.length > 0) lines.push(`No handler for ${open.join(', ')}`);
  }
  if (missing.length > 0) lines.unshift(`No handlers yet for ${missing.join(', ')}`);
  return lines;
}
