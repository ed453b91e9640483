/*
 * Runs the shared contract against the built program, launched anew for each test.
 */
import { buildProgram } from "./buildProgram.fixture.ts";
import { shellContract } from "./shellContract.fixture.ts";

const program = buildProgram();

shellContract(async () => {
  const { test, exited } = await program.launch();
  return { test, ended: () => exited };
});
