/*
 * Checks at run time that a message about a tab has one of the known shapes of WebTabInput. The
 * field kind picks the shape, and the smaller groups of fields are spread into the variants that
 * share them, so a change to modifiers reaches both keys and pointer input.
 */
import { z } from 'zod';
import type { WebTabInput } from '../../../../shared/types/webViewer';

const isPressed = z.boolean();
const modifiers = { altKey: isPressed, ctrlKey: isPressed, metaKey: isPressed, shiftKey: isPressed };
const key = {
  ...modifiers,
  key: z.string(),
  code: z.string(),
  keyCode: z.int(),
  location: z.int(),
  text: z.string(),
};
/**
 * Positions may be fractions, as a zoomed page yields them, while buttons must be a whole number.
 */
const place = { ...modifiers, x: z.number(), y: z.number(), buttons: z.int() };
const button = z.enum(['none', 'left', 'middle', 'right', 'back', 'forward']);

/** What the page says that a person has done in a tab. */
export const webTabInputSchema: z.ZodType<WebTabInput> = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('keyDown'), isRepeat: z.boolean(), ...key }),
  z.object({ kind: z.literal('keyUp'), ...key }),
  z.object({ kind: z.enum(['press', 'release']), button, clicks: z.int(), ...place }),
  z.object({ kind: z.literal('move'), ...place }),
  z.object({ kind: z.literal('wheel'), deltaX: z.number(), deltaY: z.number(), ...place }),
  z.object({ kind: z.enum(['compose', 'type']), text: z.string() }),
  z.object({ kind: z.literal('paste'), text: z.string(), html: z.string() }),
  z.object({
    kind: z.literal('pasteFiles'),
    files: z.array(z.object({ name: z.string(), type: z.string(), data: z.string() })),
  }),
  z.object({ kind: z.literal('arrived') }),
]);
