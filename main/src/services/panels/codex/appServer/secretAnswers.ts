/*
 * Blanks the output of a tool call that carries the answer to a secret question. The item id noted
 * from the request is later compared with the call_id of the notification, so a request has to
 * pass through expect before its output arrives.
 */
import { z } from 'zod';
import type { ServerNotification } from './frames';
import type { ServerRequest } from './serverRequests';

/**
 * Loose at both levels, so that the redacted copy keeps the members not named here.
 */
const toolOutput = z.looseObject({ item: z.looseObject({ call_id: z.string(), output: z.unknown() }) });

/** What a person answers to a secret question comes back among the notifications, which are stored. */
export class SecretAnswers {
  private readonly itemIds = new Set<string>();

  expect(request: ServerRequest): void {
    if (request.method !== 'item/tool/requestUserInput') return;
    const { itemId, questions } = request.params;
    if (questions.some(({ isSecret }) => isSecret)) this.itemIds.add(itemId);
  }

  redact(notification: ServerNotification): ServerNotification {
    if (this.itemIds.size === 0 || notification.method !== 'rawResponseItem/completed') return notification;
    const params = toolOutput.safeParse(notification.params).data;
    if (!params || !this.itemIds.has(params.item.call_id)) return notification;
    return { ...notification, params: { ...params, item: { ...params.item, output: '[redacted]' } } };
  }
}
