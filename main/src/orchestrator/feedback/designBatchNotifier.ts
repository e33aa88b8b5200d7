type DesignBatchNotifier = (batchId: string) => unknown;

let current: DesignBatchNotifier | undefined;

/** Whoever delivers comments to design sessions is told here of new ones. Without anybody they wait. */
export function setDesignBatchNotifier(notifier: DesignBatchNotifier | undefined): void {
  current = notifier;
}

export function getDesignBatchNotifier(): DesignBatchNotifier | undefined {
  return current;
}
