// A mailbox on loopback, with the MCP server by which agents read and send mail.
import { once } from 'node:events';
import { createRequire } from 'node:module';
import type { AddressInfo, Server } from 'node:net';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { currentScope } from './scope.ts';

const load = createRequire(import.meta.url);

export interface SentMail {
  to: string[];
  /** With its headers, as it went out. */
  source: string;
}

/** Serves these mails and takes what is sent. `arriving` holds a mail back before its sender hears that it was taken. */
export async function startMail(inbox: string[], arriving: (mail: SentMail) => Promise<void> | void = () => {}) {
  const sent: SentMail[] = [];
  const imap = load('hoodiecrow-imap')({
    storage: { INBOX: { messages: inbox.map((raw) => ({ raw })) }, '': { folders: { Drafts: {}, Sent: {} } } },
  });
  const { SMTPServer } = load('smtp-server');
  const smtp = new SMTPServer({
    authOptional: true,
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    onAuth: (_: unknown, _session: unknown, done: (error: null, user: object) => void) => done(null, { user: 'me' }),
    async onData(
      stream: NodeJS.ReadableStream,
      session: { envelope: { rcptTo: { address: string }[] } },
      done: () => void,
    ) {
      const mail = { to: session.envelope.rcptTo.map(({ address }) => address), source: await text(stream) };
      sent.push(mail);
      await arriving(mail);
      done();
    },
  });
  imap.listen(0, '127.0.0.1');
  const servers: Server[] = [imap.server, smtp.listen(0, '127.0.0.1')];
  await Promise.all(servers.map((server) => once(server, 'listening')));
  const [imapPort, smtpPort] = servers.map((server) => String((server.address() as AddressInfo).port));
  const close = async () => {
    smtp.close();
    imap.close();
  };
  currentScope().resources.defer(close);
  return {
    sent,
    close,
    /** An entry of `mcpServers`. */
    server: {
      command: process.execPath,
      args: [fileURLToPath(import.meta.resolve('@codefuturist/email-mcp')), 'stdio'],
      env: {
        MCP_EMAIL_ADDRESS: 'me@shop.example',
        MCP_EMAIL_USERNAME: 'testuser',
        MCP_EMAIL_PASSWORD: 'testpass',
        MCP_EMAIL_IMAP_HOST: '127.0.0.1',
        MCP_EMAIL_IMAP_PORT: imapPort!,
        MCP_EMAIL_IMAP_TLS: 'false',
        MCP_EMAIL_SMTP_HOST: '127.0.0.1',
        MCP_EMAIL_SMTP_PORT: smtpPort!,
        MCP_EMAIL_SMTP_TLS: 'false',
      },
    },
  };
}
