/*
 * Shows a catalog connector through `ConnectorIcon`, and any other server as the first character
 * of its name, scaled to the same size, with a question mark for an empty name.
 */
import type { McpRow } from '@lumivane/core/channels';
import { ConnectorIcon } from './ConnectorIcon.tsx';
import { connectorOf } from './catalog.ts';

export function ServerIcon({ row, size }: { row: McpRow; size: number }) {
  const connector = connectorOf(row.connector);
  if (connector) return <ConnectorIcon id={connector.id} size={size} />;
  return (
    <span className="server-letter" style={{ fontSize: size * 0.6, width: size, height: size }} aria-hidden>
      {[...row.name][0]?.toUpperCase() ?? '?'}
    </span>
  );
}
