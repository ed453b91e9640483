throw new Error("The main process is not built yet.");
