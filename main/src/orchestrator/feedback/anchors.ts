/*
 * Checks the places that feedback comments hold on to, on the way in and on the way out of
 * storage. New anchors go through assertAnchorMatchesAtype, which throws a FeedbackError with the
 * reason. Stored JSON goes through parseStoredAnchor, which answers null instead, so that one
 * damaged row does not break a whole list. Both use the same test for element anchors.
 */
import {
  type ElementCommentAnchor,
  type ElementRung,
  type FeedbackAnchor,
  type FeedbackAtype,
  isDesignFeedbackAtype,
  isElementAnchor,
} from '../../../../shared/types/feedback';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { FeedbackError } from './feedbackOps';

/** A comment on a text holds on to words, one on a page to an element. */
export function assertAnchorMatchesAtype(atype: FeedbackAtype, anchor: FeedbackAnchor): void {
  // Throws, so nothing after a call to it runs.
  const refuse = (reason: string) => {
    throw new FeedbackError('invalid_anchor', reason);
  };
  const isDesign = isDesignFeedbackAtype(atype);
  if (isElementAnchor(anchor)) {
    if (!isDesign)
      refuse(`element anchors are only valid on the design-prototype atypes (got atype '${atype}')`);
    if (!isWellFormedElementAnchor(anchor))
      refuse('element anchor is malformed (needs a non-empty ancestorStack and an in-range pickedIndex)');
    return;
  }
  // From here on the anchor is a quote and the atype has to be one of a document.
  if (isDesign) refuse(`quote anchors are only valid on the document atypes (got atype '${atype}')`);
  const { quote, occurrence, bodyHash } = anchor;
  if (typeof quote !== 'string' || !Number.isInteger(occurrence) || typeof bodyHash !== 'string')
    refuse('quote anchor is malformed (needs quote + occurrence + bodyHash)');
}

/**
 * The picked index must point into the stack: with three rungs, 0 to 2 are valid. An empty stack
 * is refused as well, since no index fits it.
 */
export function isWellFormedElementAnchor({ ancestorStack, pickedIndex }: ElementCommentAnchor): boolean {
  return (
    Array.isArray(ancestorStack) &&
    Number.isInteger(pickedIndex) &&
    pickedIndex >= 0 &&
    pickedIndex < ancestorStack.length &&
    ancestorStack.every(isRung)
  );
}

/**
 * The tag is required and must not be empty. Design id and label may be null, but not left out,
 * because undefined is neither null nor a string.
 */
function isRung(value: unknown): value is ElementRung {
  if (!isRecord(value)) return false;
  const { tag, designId, label } = value;
  return typeof tag === 'string' && tag !== '' && isTextOrNull(designId) && isTextOrNull(label);
}

function isTextOrNull(value: unknown): boolean {
  return value === null || typeof value === 'string';
}

/** Null for one that is damaged. */
export function parseStoredAnchor(json: string): FeedbackAnchor | null {
  const stored = parsedJson(json);
  if (!isRecord(stored)) return null;
  const { kind, designId, ancestorStack, pickedIndex, quote, occurrence, bodyHash } = stored;
  if (kind === 'element') {
    // Wrong types are replaced by values that the check below can judge: a missing index becomes
    // -1 and a missing stack becomes empty, and either one leads to null. A missing design id is
    // merely set to null.
    const anchor: ElementCommentAnchor = {
      kind,
      designId: typeof designId === 'string' ? designId : null,
      ancestorStack: Array.isArray(ancestorStack) ? ancestorStack : [],
      pickedIndex: typeof pickedIndex === 'number' ? pickedIndex : -1,
    };
    return isWellFormedElementAnchor(anchor) ? anchor : null;
  }
  // Whatever is not marked as an element is read as a quote. Only these three fields are carried
  // over; others in the stored JSON are dropped.
  return typeof quote === 'string' && typeof occurrence === 'number' && typeof bodyHash === 'string'
    ? { quote, occurrence, bodyHash }
    : null;
}
