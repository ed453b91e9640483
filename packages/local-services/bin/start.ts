throw new Error("The local services are not built yet.");
