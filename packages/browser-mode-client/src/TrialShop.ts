import { randomUUID } from "node:crypto";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export const REPORT = "sku,units\nA-1,12\nB-2,7\n";

const HOME = `<title>Trial shop</title><body style="height: 3000px">
<p><a href="/tea">Green tea</a> <a href="/orders.csv">Orders</a></p>
<form action="/receipt"><input name="amount" aria-label="Amount"> <button>Order</button></form>`;

/** A few pages for the browsers to work in. Both kinds of browser reach this computer without a proxy. */
export class TrialShop {
  static async open(): Promise<TrialShop> {
    const server = createServer(({ url = "/" }, response) => answer(new URL(url, "http://shop"), response));
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    return new TrialShop(server, `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  }

  private constructor(
    private readonly server: Server,
    readonly origin: string,
  ) {}

  close(): void {
    this.server.close();
    this.server.closeAllConnections();
  }
}

function answer({ pathname, searchParams }: URL, response: ServerResponse): void {
  if (pathname === "/orders.csv") {
    // A new name each time, by which its arrival can be told from an earlier one's.
    response.setHeader("content-disposition", `attachment; filename="orders-${randomUUID()}.csv"`);
    response.setHeader("content-type", "text/csv").flushHeaders();
    // The click is over before the file is there.
    setTimeout(() => response.end(REPORT), 300);
    return;
  }
  const pages: Record<string, string> = {
    "/": HOME,
    "/tea": "<title>Green tea</title><p>9.50 a box</p>",
    "/receipt": `<title>Receipt</title><p>${Number(searchParams.get("amount"))} boxes ordered</p>`,
  };
  const page = pages[pathname];
  response.statusCode = page ? 200 : 404;
  response.setHeader("content-type", "text/html; charset=utf-8").end(`<!doctype html><html lang="en">${page ?? ""}`);
}
