// Node's HTTP parser is one function of WebAssembly, and its first response already has V8 optimize that: 0.3 seconds of
// a processor in each process. No test's requests win that back.
require("node:v8").setFlagsFromString("--wasm-tiering-budget=100000000");
