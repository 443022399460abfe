/**
 * Lists remote MCP services as plain data and finds one by its id. Each entry gives code a key,
 * people a label and a client the address to connect to; nothing here opens a connection. The
 * lookup takes the first match in list order, so ids have to stay unique: a second entry with the
 * same id could not be reached.
 */
export interface Connector {
  /**
   * Compared exactly, case included: 'github' finds an entry and 'GitHub' finds none.
   */
  id: string;
  name: string;
  /**
   * The whole endpoint, path included. Paths differ between services (`/mcp`, `/sse`, `/v1/mcp`),
   * so this can't be derived from the host.
   */
  url: string;
  /** For a service that signs in with a pasted token: where the user creates one. */
  tokenUrl?: string;
}

/** Services that run an MCP server of their own which any client may sign in to. */
export const CATALOG: readonly Connector[] = [
  { id: 'notion', name: 'Notion', url: 'https://mcp.notion.com/mcp' },
  {
    id: 'github',
    name: 'GitHub',
    url: 'https://api.githubcopilot.com/mcp/',
    tokenUrl: 'https://github.com/settings/personal-access-tokens/new',
  },
  { id: 'linear', name: 'Linear', url: 'https://mcp.linear.app/mcp' },
  { id: 'todoist', name: 'Todoist', url: 'https://ai.todoist.net/mcp' },
  { id: 'atlassian', name: 'Atlassian', url: 'https://mcp.atlassian.com/v1/mcp' },
  { id: 'airtable', name: 'Airtable', url: 'https://mcp.airtable.com/mcp' },
  { id: 'asana', name: 'Asana', url: 'https://mcp.asana.com/sse' },
  { id: 'clickup', name: 'ClickUp', url: 'https://mcp.clickup.com/mcp' },
  { id: 'cloudflare', name: 'Cloudflare', url: 'https://bindings.mcp.cloudflare.com/mcp' },
  { id: 'gitlab', name: 'GitLab', url: 'https://gitlab.com/api/v4/mcp' },
  { id: 'intercom', name: 'Intercom', url: 'https://mcp.intercom.com/mcp' },
  { id: 'miro', name: 'Miro', url: 'https://mcp.miro.com/' },
  { id: 'monday', name: 'monday.com', url: 'https://mcp.monday.com/mcp' },
  { id: 'neon', name: 'Neon', url: 'https://mcp.neon.tech/mcp' },
  { id: 'netlify', name: 'Netlify', url: 'https://netlify-mcp.netlify.app/mcp' },
  { id: 'paypal', name: 'PayPal', url: 'https://mcp.paypal.com/mcp' },
  { id: 'sentry', name: 'Sentry', url: 'https://mcp.sentry.dev/mcp' },
  { id: 'square', name: 'Square', url: 'https://mcp.squareup.com/sse' },
  { id: 'stripe', name: 'Stripe', url: 'https://mcp.stripe.com/' },
  { id: 'supabase', name: 'Supabase', url: 'https://mcp.supabase.com/mcp' },
  { id: 'webflow', name: 'Webflow', url: 'https://mcp.webflow.com/mcp' },
  { id: 'zapier', name: 'Zapier', url: 'https://mcp.zapier.com/api/mcp/mcp' },
];

/**
 * Accepts undefined so callers needn't check first; like an unknown id, it gives undefined. The
 * result is the catalog's own object, not a copy.
 */
export const connectorOf = (id: string | undefined): Connector | undefined => CATALOG.find((each) => each.id === id);
