/** What Dart answers, as far as it is read. */
import { z } from 'zod';

const text = z.string();
const optional = text.nullish();
const texts = z.array(text);

export const me = z.object({
  isLoggedIn: z.unknown().optional(),
  user: z.object({ id: optional, email: optional, name: optional }).nullish(),
});

/** The workspace's own words. All titles, which are all that these things are known by. */
export const configuration = z.object({
  dartboards: texts.catch([]),
  statuses: texts.catch([]),
  types: texts.optional().catch(undefined),
  priorities: texts.optional().catch(undefined),
});
export type Configuration = z.infer<typeof configuration>;

/** As listings have it, without the description. */
export const conciseTask = z.object({
  id: text,
  title: text,
  status: optional,
  /** One of the two, depending on the workspace. */
  assignee: optional,
  assignees: texts.nullish(),
  updatedAt: text,
});
export type ConciseTask = z.infer<typeof conciseTask>;

export const task = conciseTask.extend({
  htmlUrl: optional,
  description: optional,
  dartboard: optional,
  parentId: optional,
  size: z.unknown().optional(),
  priority: optional,
  type: optional,
});
export type Task = z.infer<typeof task>;

export const taskAnswer = z.object({ item: task });

export const taskPage = z.object({
  count: z.number().nullish().catch(null),
  next: optional,
  results: z.array(conciseTask),
});
