/** What Plane answers, as far as it is read. */
import { z } from 'zod';

const text = z.string();
const optional = text.nullish();

export const person = z.object({
  id: text,
  display_name: optional,
  first_name: optional,
  last_name: optional,
  email: optional,
});
export type Person = z.infer<typeof person>;

export const project = z.object({ id: text, name: text, identifier: optional });
/** A cycle or a module. */
export const part = z.object({ id: text, name: text });
export const state = z.object({ id: text, name: text, color: optional, group: optional });

export const workItem = z.object({
  id: text,
  sequence_id: z.number(),
  name: text,
  description_html: optional,
  description_stripped: optional,
  /** Text on some servers, and the editor's own format on others. */
  description: z.unknown().optional(),
  state: optional,
  /** Records in listings that ask for them, otherwise ids. */
  assignees: z.array(z.union([text, person])).nullish(),
  /** The number of points, or the id of an estimate. */
  estimate_point: z.union([z.number(), text]).nullish(),
  parent: optional,
  updated_at: text,
  archived_at: optional,
  priority: optional,
});
export type WorkItem = z.infer<typeof workItem>;

export const reference = z.object({ id: text });
/** A work item, or a row that names it. */
export const member = z.object({ id: text, issue: optional });

export const pageOf = <Row>(row: z.ZodType<Row>) =>
  z.object({ results: z.array(row), next_cursor: optional, next_page_results: z.boolean().nullish() });
