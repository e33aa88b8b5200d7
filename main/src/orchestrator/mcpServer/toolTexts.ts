/** How much agents may say in one field. Whatever they file is stored for good and drawn in lists. */
import { z } from 'zod';

/** One line that names something. */
export const titleText = z.string().trim().min(1).max(300);

/** A word or a few: ids, categories, paths. */
export const shortText = z.string().max(1000);

/** A paragraph. */
export const noteText = z.string().max(10_000);

/** A whole document. */
export const documentText = z.string().max(500_000);

export const LONGEST_LIST = 500;
