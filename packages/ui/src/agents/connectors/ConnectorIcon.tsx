/*
 * Draws the mark of a connected service as inline SVG, chosen by the connector's id. One id has
 * its own drawing of three coloured strokes; the others are looked up in a table of `simple-icons`
 * data, and an id found in neither place renders nothing. The drawings are hidden from assistive
 * technology, so the caller has to show or label the name itself.
 */
import {
  type SimpleIcon,
  siAirtable,
  siAsana,
  siAtlassian,
  siBox,
  siClickup,
  siCloudflare,
  siFigma,
  siGithub,
  siGitlab,
  siHubspot,
  siHuggingface,
  siIntercom,
  siLinear,
  siMiro,
  siNeon,
  siNetlify,
  siNotion,
  siPaypal,
  siSentry,
  siSquare,
  siStripe,
  siSupabase,
  siTodoist,
  siVercel,
  siWebflow,
  siZapier,
} from 'simple-icons';

const BRANDS: Readonly<Record<string, SimpleIcon>> = {
  airtable: siAirtable,
  asana: siAsana,
  atlassian: siAtlassian,
  box: siBox,
  clickup: siClickup,
  cloudflare: siCloudflare,
  figma: siFigma,
  github: siGithub,
  gitlab: siGitlab,
  hubspot: siHubspot,
  huggingface: siHuggingface,
  intercom: siIntercom,
  linear: siLinear,
  miro: siMiro,
  neon: siNeon,
  netlify: siNetlify,
  notion: siNotion,
  paypal: siPaypal,
  sentry: siSentry,
  square: siSquare,
  stripe: siStripe,
  supabase: siSupabase,
  todoist: siTodoist,
  vercel: siVercel,
  webflow: siWebflow,
  zapier: siZapier,
};

/** Colours that are nearly black would vanish on a dark ground. */
const isNearBlack = (hex: string): boolean => /^(?:[0-4].){3}$/.test(hex);

/** The mark of a connector's service; nothing for one that has none here. */
export function ConnectorIcon({ id, size = 22 }: { id: string; size?: number }) {
  const box = { width: size, height: size, focusable: false };
  if (id === 'monday') {
    return (
      <svg {...box} aria-hidden="true" viewBox="10.4 12.3 25 25" fill="none" strokeWidth="5" strokeLinecap="round">
        <path d="M13.9 28.6 18 21.4" stroke="#f62b54" />
        <path d="M21.4 28.6 25.5 21.4" stroke="#ffcc00" />
        <path d="M30.9 28.3v.01" stroke="#00ca72" />
      </svg>
    );
  }
  // `BRANDS` is a plain object, so without the `hasOwn` test an id such as `constructor` would
  // find an inherited member and pass for an icon.
  const icon = Object.hasOwn(BRANDS, id) ? BRANDS[id] : undefined;
  if (!icon) return null;
  // A hex of 181717 has a digit from 0 to 4 at the start of each pair and so takes the text
  // colour; FF0000 keeps its own.
  return (
    <svg {...box} aria-hidden="true" viewBox="0 0 24 24">
      <path d={icon.path} fill={isNearBlack(icon.hex) ? 'currentColor' : `#${icon.hex}`} />
    </svg>
  );
}
