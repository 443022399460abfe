/*
 * Edits the mcp field of a bot's tools, which takes three forms: absent for all connectors, a list
 * for some, and 'none'. The names to choose from are asked of the bot's host; if that fails, the
 * main switch stands alone, as it does when there is a single connector.
 */
import type { BotTools } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { SwitchRow } from '../../kit/controls/index.ts';
import { askHost, useHostOfBot } from '../store/index.ts';

interface ConnectorRowsProps {
  botId: string;
  tools: BotTools;
  onChange: (tools: BotTools) => void;
}

/** Which connectors a bot may use: all, also those to come, until some are left out. */
export function ConnectorRows({ botId, tools: { mcp, ...others }, onChange }: ConnectorRowsProps) {
  const host = useHostOfBot(botId);
  const [servers, setServers] = useState<string[]>([]);
  useEffect(() => {
    askHost(host, 'catalog.get').then(
      (catalog) => setServers((catalog as { mcp?: string[] }).mcp ?? []),
      () => {},
    );
  }, [host]);
  const allows = (server: string) => mcp !== 'none' && (mcp?.includes(server) ?? true);
  /** A list stays one, since it also leaves out connectors that are switched off just now. */
  function allow(server: string, on: boolean): void {
    // With the field absent, the first one switched off starts from the known servers: a, b, c
    // without b is stored as a, c. Taking out the last name gives 'none', which turns the main
    // switch off too; turning that on again drops the field and allows all.
    const known = Array.isArray(mcp) ? mcp : servers;
    const next = on ? [...known, server] : known.filter((one) => one !== server);
    onChange({ ...others, mcp: next.length > 0 ? next : 'none' });
  }
  return (
    <>
      <SwitchRow
        label={tx('可以用连接器（MCP）')}
        checked={mcp !== 'none'}
        onChange={(on) => onChange(on ? others : { ...others, mcp: 'none' })}
      />
      {mcp !== 'none' &&
        servers.length > 1 &&
        servers.map((server) => (
          <SwitchRow
            key={server}
            label={<span className="bot-connector">{server}</span>}
            checked={allows(server)}
            onChange={(on) => allow(server, on)}
          />
        ))}
    </>
  );
}
