location.href = new URLSearchParams(location.search).get("ziel");
