/** Names for sessions that got none: plain words that nobody minds in a branch. */

/** Lowercase letters only, and none twice. */
export const QUICK_NAME_ADJECTIVES = split(`
  amber azure brave breezy bright brisk calm candid clear clever cosy crisp curious dapper eager early easy fair
  fleet fond fresh gentle golden happy hardy honest humble jolly keen kind light lively lucid mellow merry mild
  modest neat nimble noble patient placid plucky polite proud quick quiet ready rosy sandy silver smooth snug solid
  steady still sunny swift tidy tranquil upbeat vivid warm wise witty zesty`);

/**
 * The words go into the branch name as they stand, so a new one has to keep to plain lowercase
 * letters.
 */
export const QUICK_NAME_NOUNS = split(`
  alpaca badger beaver bison bobcat canary caribou cheetah cicada condor cormorant coyote crane cricket curlew dingo
  dolphin dormouse egret falcon ferret finch firefly gazelle gecko gibbon grouse hare hedgehog heron hornbill ibex
  ibis iguana jackdaw jaguar kestrel kingfisher kiwi koala lapwing lemur leopard lynx magpie manatee marmot marten
  meerkat mole moose narwhal newt ocelot octopus oriole osprey otter owl panda pelican penguin petrel pika plover
  puffin quail rabbit raven reindeer robin salmon seal sparrow squirrel starling stork swallow tapir tern toucan
  trout turtle vole walrus weasel wombat wren yak zebra`);

/** Such as "amber-alpaca-20260715", with the day in UTC. */
export function generateQuickWorktreeBranchName(
  random: () => number = Math.random,
  now = new Date(),
): string {
  // Needs a random() that stays below 1, as Math.random does. With 50 words, 0 gives index 0 and
  // 0.99 gives index 49, but 1 would give undefined.
  const draw = (words: readonly string[]) => words[Math.floor(random() * words.length)];
  // Cuts "2026-07-15T08:30:00.000Z" to "2026-07-15" and then to "20260715".
  const day = now.toISOString().slice(0, 10).replaceAll('-', '');
  // The adjective is drawn first, which matters to a caller that passes its own random().
  return `${draw(QUICK_NAME_ADJECTIVES)}-${draw(QUICK_NAME_NOUNS)}-${day}`;
}

/**
 * Without the trim, the line break at the start of each list would become an empty first word.
 */
function split(words: string): readonly string[] {
  return words.trim().split(/\s+/);
}
