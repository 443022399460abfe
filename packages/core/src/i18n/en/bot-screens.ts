/**
 * Pairs the Chinese label for a bot's page with its English.
 */
export default {
  'Bot 的网页': 'The bot’s page',
};
