const CHECK_INTERVAL_MS = 1500;
const MAX_ALLOCATIONS = 3;
const MAX_PROBES = 3;

export interface PortAllocator {
  /** True when both ends of a new channel were posted. */
  allocate(windowId: number, allocationId: string): boolean;
  /** Asks the window whether it holds the port. */
  probe(windowId: number, allocationId: string): void;
  onExhausted(windowId: number, allocationId: string): void;
}

interface Delivery {
  windowId: number;
  allocationId: string;
  status: "unsent" | "sent" | "acknowledged" | "exhausted";
  attempts: number;
  /** Counted over all its allocations. */
  probes: number;
  timer?: NodeJS.Timeout;
}

/** Sees to it that each window gets its port and says so: asks, sends again, and in the end gives up. */
export class PortDeliveryTracker {
  private readonly deliveries = new Map<number, Delivery>();
  private sequence = 0;
  private isDisposed = false;

  constructor(private readonly allocator: PortAllocator) {}

  /** Starts a delivery, unless the window's port is on its way, has arrived or was given up. */
  ensure(windowId: number): void {
    if (this.isDisposed) return;
    const delivery = this.deliveries.get(windowId) ?? this.open(windowId);
    if (delivery.status === "unsent" && delivery.attempts < MAX_ALLOCATIONS) this.allocate(delivery);
  }

  /** The window says that this allocation never reached it. */
  redeliver(windowId: number, allocationId: string): void {
    const delivery = this.deliveries.get(windowId);
    if (delivery?.allocationId !== allocationId || delivery.attempts >= MAX_ALLOCATIONS) return;
    if (delivery.status === "unsent" || delivery.status === "sent") this.allocate(delivery);
  }

  /** False unless it is the window's newest allocation. It counts even after the delivery was given up. */
  acknowledge(windowId: number, allocationId: string): boolean {
    const delivery = this.deliveries.get(windowId);
    if (delivery?.allocationId !== allocationId) return false;
    clearTimeout(delivery.timer);
    delivery.status = "acknowledged";
    return true;
  }

  /** The window asks for any port at all; a delivery that was given up starts afresh. */
  reconnect(windowId: number): void {
    if (this.deliveries.get(windowId)?.status === "exhausted") this.forget(windowId);
    this.ensure(windowId);
  }

  forget(windowId: number): void {
    clearTimeout(this.deliveries.get(windowId)?.timer);
    this.deliveries.delete(windowId);
  }

  newGeneration(): void {
    for (const windowId of this.deliveries.keys()) this.forget(windowId);
  }

  dispose(): void {
    this.isDisposed = true;
    this.newGeneration();
  }

  private open(windowId: number): Delivery {
    const delivery: Delivery = { windowId, allocationId: "", status: "unsent", attempts: 0, probes: 0 };
    this.deliveries.set(windowId, delivery);
    return delivery;
  }

  /** The check is set first, so that an acknowledgement or a `forget` during the allocation cancels it. */
  private allocate(delivery: Delivery): void {
    delivery.allocationId = String(++this.sequence);
    delivery.attempts += 1;
    delivery.status = "sent";
    this.scheduleCheck(delivery);
    if (!this.allocator.allocate(delivery.windowId, delivery.allocationId)) delivery.status = "unsent";
  }

  private scheduleCheck(delivery: Delivery): void {
    clearTimeout(delivery.timer);
    delivery.timer = setTimeout(() => this.check(delivery), CHECK_INTERVAL_MS).unref();
  }

  private check(delivery: Delivery): void {
    const { windowId, allocationId, status, attempts, probes } = delivery;
    if (probes >= MAX_PROBES || (status === "unsent" && attempts >= MAX_ALLOCATIONS)) {
      delivery.status = "exhausted";
      this.allocator.onExhausted(windowId, allocationId);
    } else if (status === "sent") {
      delivery.probes += 1;
      this.scheduleCheck(delivery);
      this.allocator.probe(windowId, allocationId);
    } else {
      this.allocate(delivery);
    }
  }
}
